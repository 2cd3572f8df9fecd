/** Each registers its listeners as it loads. They hear an action in this order. */
import '#app/features/library/remove-completed.ts'
import '#app/features/covers/listeners.ts'
import '#app/features/diagnostics/switches.ts'
import '#app/features/history/reading-time.ts'
import '#app/features/appearance/theme.ts'
