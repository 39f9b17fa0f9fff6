#pragma once

class CCamera;

// The right to use a camera's planes and buffers, which serve one thing at a time. Whoever needs them holds a
// lease for as long, and the camera's functions that use them ask for it. Main thread only.
class CPlanesLease {
public:
    // Ends the development that runs in the planes; what is on its way into its file gets there. No other
    // begins before the last lease has gone, unless its holder starts it.
    explicit CPlanesLease(CCamera& camera);
    ~CPlanesLease();
    CPlanesLease(const CPlanesLease&) = delete;
    CPlanesLease& operator=(const CPlanesLease&) = delete;

private:
    CCamera& m_camera;
};
