import { isMainThread } from 'node:worker_threads'

// A test that is stopped can't end the processes that it started, but their input ends with it
if (isMainThread) process.stdin.on('end', () => process.exit()).resume()
