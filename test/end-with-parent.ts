import { isMainThread } from 'node:worker_threads'

// A stopped test can't end the processes that it started, but their input is closed
if (isMainThread) process.stdin.on('end', () => process.exit()).resume()
