/** Each adds its endpoints to the library's cache as it loads. */
import './annotations.ts'
import './book-records.ts'
import './library-reads.ts'
import './lists.ts'
import './preferences.ts'
import './server-credentials.ts'
