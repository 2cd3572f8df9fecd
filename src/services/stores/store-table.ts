import { IN_BROWSER } from '#app/platform/system.ts'

export type Storefront = {
  id: string
  name: string
  summary: string
  kind: 'paid' | 'free'
  media: 'ebook' | 'audiobook'
  browseUrl: string
  library?: { label: string; url: string; note: string }
  helpUrl: string
  /** The query parameter that the browse page takes for a search. */
  search?: { parameter: string }
  formats: string
  caution: string
  steps: string[]
}

export const STOREFRONT_LINKS_NOTE =
  "These are links to stores and libraries we know have DRM-free books. Lectern Voduro doesn't make any money from them, and you can use any other website too."
export const STOREFRONT_DISCLAIMER =
  'These stores and libraries are independent of Lectern Voduro. Purchases, accounts, availability, downloads and refunds are handled by the provider. Lectern does not own or sell these books. A listing does not mean every title can be imported.'
export const STOREFRONT_FORMATS_NOTE =
  'Lectern Voduro only imports DRM-free EPUB books and MP3 or M4B audiobooks.'
export const STOREFRONT_IMPORT_LIMITS =
  'Import only legitimately obtained DRM-free EPUB, M4B, M4A or MP3 files. Lectern does not remove DRM or import ACSM, PDF, ZIP archives as a single file, or stream-only purchases. Cloud storage and processing rights are separate.'

const SOME_DRM_FREE = { kind: 'paid', media: 'ebook', formats: 'DRM-free EPUB only' } as const
const ALL_DRM_FREE = { kind: 'paid', media: 'ebook', formats: 'EPUB' } as const
const FREE = { kind: 'free', media: 'ebook', formats: 'EPUB' } as const

const buyOn = (store: string) =>
  `Buy the book on ${store}'s website. Purchases and refunds stay with ${store}.`
const findDownload = (file = 'EPUB') =>
  `Wait for the download to finish, then find the ${file} in ${IN_BROWSER ? '' : 'Files or '}your browser's chosen download folder.`
const opens = (page: string) => `Opens your ${page}. Sign-in may be needed.`

export const STOREFRONT_PROVIDERS: readonly Storefront[] = [
  {
    id: 'libro-fm',
    name: 'Libro.fm',
    kind: 'paid',
    media: 'audiobook',
    formats: 'M4B or MP3',
    summary: 'DRM-free audiobooks · M4B and MP3',
    browseUrl: 'https://libro.fm/',
    library: {
      label: 'My Libro.fm library',
      url: 'https://libro.fm/user/library',
      note: opens('Libro.fm library'),
    },
    helpUrl:
      'https://support.libro.fm/support/solutions/articles/48000695426-how-do-i-download-audiobook-files-to-listen-on-my-computer-',
    caution:
      "Use the website's Files option. An offline download inside the Libro.fm app is not an exported file.",
    steps: [
      buyOn('Libro.fm'),
      'In your library, open the title and choose Files. Prefer M4B for a single file, or download the MP3 ZIP.',
      findDownload('file'),
    ],
  },
  {
    id: 'bookshop',
    name: 'Bookshop.org',
    ...SOME_DRM_FREE,
    summary: 'Ebooks · only eligible DRM-free editions',
    browseUrl: 'https://bookshop.org/ebooks',
    helpUrl:
      'https://support.bookshop.org/en/support/solutions/articles/65000189183-how-do-i-download-and-transfer-drm-free-titles-',
    caution:
      'Not every ebook can be transferred. Confirm that it is DRM-free before buying, and check that the exported file is an EPUB. A protected EPUB, an ACSM file or a PDF cannot be imported.',
    steps: [
      "Search Bookshop.org's website with the Ebook format and the DRM-free filter, and buy the book. Purchases and refunds stay with Bookshop.org.",
      'Sign in and open My Ebook Library.',
      'Open the three-dot menu on the cover and choose Download / Transfer. Plain Download is only for offline reading.',
      findDownload(),
    ],
  },
  {
    id: 'kobo',
    name: 'Kobo',
    ...SOME_DRM_FREE,
    summary: 'Ebooks · eligible DRM-free EPUB editions only',
    browseUrl: 'https://www.kobo.com/',
    helpUrl:
      'https://help.kobo.com/hc/en-us/articles/360019527954-Download-books-from-your-Kobo-account-to-export-to-another-device-or-app',
    caution:
      'Confirm that the edition is an unprotected EPUB before buying: an EPUB file name alone does not prove it is DRM-free. ACSM, Adobe DRM-protected files and PDF are not supported. Kobo audiobooks cannot be exported.',
    steps: [
      buyOn('Kobo'),
      'Sign in and open Menu → My Account → My Books.',
      'Choose Actions → Download → Download file. Stop if the download is ACSM, Adobe-protected or PDF.',
      findDownload(),
    ],
  },
  {
    id: 'kindle',
    name: 'Kindle',
    ...SOME_DRM_FREE,
    summary: 'Ebooks · only DRM-free titles, EPUB download',
    browseUrl: 'https://www.amazon.com/',
    library: {
      label: 'My Kindle books',
      url: 'https://www.amazon.com/hz/mycd/digital-console/contentlist/booksAll/dateDsc',
      note: "Opens Manage Your Content and Devices, where a DRM-free book's EPUB download is. Sign-in may be needed.",
    },
    helpUrl: 'https://kdp.amazon.com/en_US/help/topic/GDDXGH9VR22ACM8U',
    caution:
      'Most Kindle books still have DRM and cannot be downloaded this way. Only books the publisher made DRM-free, and that you bought, offer an EPUB download. Borrowed or Kindle Unlimited books do not. Some older DRM-free books also need the author to turn downloads on.',
    steps: [
      buyOn('Amazon'),
      "Sign in on Amazon's website and open Manage Your Content and Devices.",
      'Find the book and look for its EPUB download. If there is no EPUB option, the book has DRM and cannot be imported.',
      findDownload(),
    ],
  },
  {
    id: 'google-play-books',
    name: 'Google Play Books',
    ...SOME_DRM_FREE,
    summary: 'Ebooks · only titles the publisher allows as DRM-free EPUB',
    browseUrl: 'https://play.google.com/store/books',
    helpUrl: 'https://support.google.com/googleplay/answer/179863',
    caution:
      'Many books export only as ACSM, which means they have DRM. Some publishers allow no export at all, and rented books never do.',
    steps: [
      buyOn('Google Play'),
      'Open your profile → Library & devices → Books.',
      'On the book, choose More → Export → Download EPUB.',
      findDownload(),
    ],
  },
  {
    id: 'ebooks-com',
    name: 'eBooks.com',
    ...SOME_DRM_FREE,
    summary: 'Ebooks · only EPUB editions marked DRM free',
    browseUrl: 'https://www.ebooks.com/en-us/browse/',
    library: {
      label: 'My eBooks.com bookshelf',
      url: 'https://www.ebooks.com/account/login',
      note: 'Opens the eBooks.com sign-in. After signing in, choose My eBooks / My Bookshelf.',
    },
    helpUrl: 'https://support.ebooks.com/hc/en-gb/articles/360000726656',
    caution:
      'Most titles have DRM. Look under About this Ebook on the book\'s page: an EPUB marked "drm free" can be imported, one marked "DRM Protected" cannot.',
    steps: [buyOn('eBooks.com'), 'Sign in, open your bookshelf and choose Download.', findDownload()],
  },
  {
    id: 'baen',
    name: 'Baen Books',
    ...ALL_DRM_FREE,
    summary: 'DRM-free ebooks · EPUB',
    browseUrl: 'https://www.baen.com/',
    library: {
      label: 'My Baen downloads',
      url: 'https://www.baen.com/customer/account/index/section/downloads',
      note: opens('Baen downloads'),
    },
    helpUrl: 'https://www.baen.com/t-drm',
    caution:
      'Baen sells only DRM-free ebooks, and keeps them in your My Books list to download again. Avoid the ZIP and HTML options, which Lectern cannot import as one book.',
    steps: [buyOn('Baen'), 'Sign in and open My Books.', "Choose the book's EPUB download.", findDownload()],
  },
  {
    id: 'dragonsteel',
    name: 'Dragonsteel',
    ...ALL_DRM_FREE,
    summary: 'DRM-free ebooks · EPUB',
    browseUrl: 'https://www.dragonsteelbooks.com/',
    helpUrl:
      'https://support.dragonsteelbooks.com/support/solutions/articles/66000476082-how-do-i-download-and-read-an-ebook-i-purchased-from-your-store-',
    caution:
      'The EPUBs are DRM-free, but some books limit how many times they can be downloaded. Download once and keep the file.',
    steps: [
      buyOn('Dragonsteel'),
      'Open the download link on your order details page or in the order confirmation email.',
      findDownload(),
    ],
  },
  {
    id: 'smashwords',
    name: 'Smashwords',
    ...ALL_DRM_FREE,
    summary: 'DRM-free ebooks from independent authors · EPUB',
    browseUrl: 'https://www.smashwords.com/',
    library: {
      label: 'My Smashwords library',
      url: 'https://www.smashwords.com/library',
      note: opens('Smashwords library'),
    },
    helpUrl: 'https://www.smashwords.com/about/supportfaq',
    caution: "Smashwords sells without DRM. Some books are free; the price is on each book's page.",
    steps: [
      buyOn('Smashwords'),
      'Open your Library and download the EPUB. Books stay there to download again.',
      findDownload(),
    ],
  },
  {
    id: 'humble-bundle',
    name: 'Humble Bundle',
    ...ALL_DRM_FREE,
    summary: 'DRM-free ebook bundles · EPUB',
    browseUrl: 'https://www.humblebundle.com/books',
    library: {
      label: 'My Humble library',
      url: 'https://www.humblebundle.com/home/library',
      note: opens('Humble Bundle library'),
    },
    helpUrl: 'https://www.humblebundle.com/books',
    caution:
      'Bundles change often, and each lists its own formats. PDF, MOBI and comic archives cannot be imported.',
    steps: [
      buyOn('Humble Bundle'),
      'Open your Library and choose the EPUB download for each book.',
      findDownload(),
    ],
  },
  {
    id: 'standard-ebooks',
    name: 'Standard Ebooks',
    ...FREE,
    summary: 'Free public-domain ebooks · EPUB',
    browseUrl: 'https://standardebooks.org/ebooks',
    helpUrl: 'https://standardebooks.org/help/how-to-use-our-ebooks',
    search: { parameter: 'query' },
    caution:
      'These titles are believed to be in the US public domain. Check their copyright status where you live. No purchase or account is needed.',
    steps: [
      "Open the book's own page, check its edition and copyright information, and download the EPUB.",
      findDownload(),
    ],
  },
  {
    id: 'project-gutenberg',
    name: 'Project Gutenberg',
    ...FREE,
    summary: 'Free public-domain ebooks · EPUB',
    browseUrl: 'https://www.gutenberg.org/ebooks/',
    helpUrl: 'https://www.gutenberg.org/help/mobile.html',
    caution:
      'These books are free and in the public domain in the US. Check their status where you live. No account is needed.',
    steps: ["Open the book's page and choose an EPUB download.", findDownload()],
  },
  {
    id: 'epubbooks',
    name: 'epubBooks',
    ...FREE,
    summary: 'Free DRM-free ebooks · EPUB',
    browseUrl: 'https://www.epubbooks.com/',
    helpUrl: 'https://www.epubbooks.com/free-ebooks',
    caution:
      "The free DRM-free ebooks are for personal use. The site also links to books sold elsewhere, which follow that store's rules.",
    steps: ["Open a free book's page and choose its EPUB download.", findDownload()],
  },
]
