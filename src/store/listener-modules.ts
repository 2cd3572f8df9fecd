/** Each registers its listeners as it loads. They hear an action in this order. */
import './listeners/completed-off-lists.ts'
import './listeners/cover-cache.ts'
import '#app/features/diagnostics/switches.ts'
import '#app/features/history/reading-time.ts'
import './theme.ts'
