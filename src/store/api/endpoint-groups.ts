/** Each adds its endpoints to the library's cache as it loads. */
import './annotations.ts'
import './book-downloads.ts'
import './book-records.ts'
import './library-reads.ts'
import './lists.ts'
import './preferences.ts'
import './readaloud-swap.ts'
import './server-credentials.ts'
