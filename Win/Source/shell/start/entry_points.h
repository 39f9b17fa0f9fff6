#pragma once

// What the launcher calls, in this order, on the thread that becomes the program's main thread.
extern "C" {

// Once for each file to open, as the user named it on the command line; null or empty for none.
void SetCmdLineArg(const char* hostPath);
// A block of addresses that the launcher kept free for the program's libraries; null for none.
void SetVMBaseAddress(void* block);
// Drag and drop and the clipboard. False when the program has to do without.
bool OLEInitialiseLumivistaDLL();
// Runs the program and returns its exit code. `mutexName` is that of the launcher's own mutex, if it has one.
int RunLumivistaDLL(const char* mutexName);
void OLEUnInitialiseLumivistaDLL();
}
