/*
 * Counts the leases held on a camera, after ending its development where a handler is set.
 */
#include "engine/camera/device/planes_lease.h"

#include "engine/camera/camera.h"

CPlanesLease::CPlanesLease(CCamera& camera) : m_camera(camera) {
    if (m_camera.m_endDevelopment) m_camera.m_endDevelopment();
    ++m_camera.m_leaseCount;
}

CPlanesLease::~CPlanesLease() {
    --m_camera.m_leaseCount;
}
