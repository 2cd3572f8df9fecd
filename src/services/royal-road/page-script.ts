import { uniqBy } from 'es-toolkit/array'
import { royalRoadSite } from '#app/core/build-flags.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import type { RoyalRoadChapter } from './chapters.ts'

export type PageKind = 'chapter' | 'story'
export type RoyalRoadChapterPage = { html: string; notesBefore: string | null; notesAfter: string | null }
export type RoyalRoadStoryPage = {
  title: string | null
  author: string | null
  coverUrl: string | null
  chapters: RoyalRoadChapter[]
}
export type RoyalRoadPageMessage =
  | { type: 'chapter'; page: RoyalRoadChapterPage }
  | { type: 'story'; page: RoyalRoadStoryPage }
  | { type: 'challenge' }
  | { type: 'missing'; title: string }
  | { type: 'error'; message: string }

const SHARED_PART = `
  const skipped = new Set('SCRIPT STYLE NOSCRIPT IFRAME INS BUTTON FORM INPUT SELECT TEXTAREA SVG CANVAS VIDEO AUDIO OBJECT'.split(' '));
  const kept = new Set('P BR EM I STRONG B U S DEL SUB SUP SMALL H1 H2 H3 H4 H5 H6 BLOCKQUOTE HR UL OL LI PRE CODE TABLE THEAD TBODY TFOOT TR TD TH IMG'.split(' '));
  const escape = (text) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
  function isShown(element) {
    const style = getComputedStyle(element);
    return !style || !(style.display === 'none' || style.visibility === 'hidden'
      || parseFloat(style.opacity) === 0 || parseFloat(style.fontSize) === 0);
  }
  const walk = (element) => Array.from(element.childNodes, render).join('');
  function render(node) {
    if (node.nodeType === 3) return escape(node.data);
    if (node.nodeType !== 1) return '';
    const name = node.tagName.toUpperCase();
    if (skipped.has(name) || !isShown(node)) return '';
    if (!kept.has(name)) return walk(node);
    const tag = name.toLowerCase();
    if (name === 'BR' || name === 'HR') return '<' + tag + ' />';
    if (name === 'IMG') {
      const source = node.currentSrc || node.getAttribute('src') || '';
      return /^https?:/.test(source) ? '<img src="' + escape(source) + '" alt="' + escape(node.alt || '') + '" />' : '';
    }
    const spans = (node.colSpan > 1 ? ' colspan="' + node.colSpan + '"' : '') + (node.rowSpan > 1 ? ' rowspan="' + node.rowSpan + '"' : '');
    return '<' + tag + spans + '>' + walk(node) + '</' + tag + '>';
  }
  function postNoContent() {
    const isCheck = /just a moment|attention required/i.test(document.title)
      || document.querySelector('#challenge-form, .cf-turnstile, #cf-wrapper, #challenge-stage');
    if (isCheck) return post({ type: 'challenge' });
    const status = performance.getEntriesByType('navigation')[0]?.responseStatus;
    post(status === 429 || status >= 500
      ? { type: 'error', message: 'Royal Road has a problem at the moment. Try again later.' }
      : { type: 'missing', title: document.title });
  }`

const CHAPTER_PART = `
  const content = document.querySelector('.chapter-content');
  if (!content) return postNoContent();
  const notes = (before) => Array.from(document.querySelectorAll('.author-note-portlet'))
    .filter((portlet) => Boolean(portlet.compareDocumentPosition(content) & Node.DOCUMENT_POSITION_FOLLOWING) === before)
    .map((portlet) => portlet.querySelector('.author-note') || portlet)
    .filter(isShown).map(walk).join('') || null;
  post({ type: 'chapter', page: { html: walk(content), notesBefore: notes(true), notesAfter: notes(false) } });`

const STORY_PART = `
  function rowEntry(row) {
    const link = row.querySelector('a[href*="/chapter/"]');
    const time = row.querySelector('time');
    const date = time && (time.getAttribute('datetime') || Number(time.getAttribute('unixtime')) * 1000 || null);
    return link ? { id: null, title: link.textContent, url: link.getAttribute('href'), date } : [];
  }
  const entries = Array.isArray(window.chapters)
    ? window.chapters.filter((entry) => entry && entry.visible !== 0)
        .map(({ id, title, url, date }) => ({ id: String(id), title, url, date: date || null }))
    : Array.from(document.querySelectorAll('table#chapters tbody tr')).flatMap(rowEntry);
  if (!entries.length) return postNoContent();
  const textOf = (selector) => document.querySelector(selector)?.textContent ?? null;
  const cover = document.querySelector('img.thumbnail');
  post({ type: 'story', page: {
    title: textOf('h1'),
    author: textOf('.fic-header a[href^="/profile/"], h4 a[href^="/profile/"]'),
    coverUrl: cover && (cover.currentSrc || cover.src),
    chapters: entries,
  } });`

/** Runs in the site's page once it has loaded, and posts exactly one message. */
export const pageScript = (kind: PageKind): string => `(function () {
  const post = (message) => window.ReactNativeWebView.postMessage(JSON.stringify(message));
  try {${SHARED_PART}${kind === 'chapter' ? CHAPTER_PART : STORY_PART}
  } catch (error) {
    post({ type: 'error', message: String(error) });
  }
})();
true;`

export const chapterPageUrl = ({ url }: { url: string }): string =>
  url.startsWith('http') ? url : royalRoadSite() + url

const normalise = (value: unknown) => (typeof value === 'string' && value.replace(/\s+/g, ' ').trim()) || null
const noteOf = (value: unknown) => (typeof value === 'string' && normalise(value) ? value : null)

function storyChapters(entries: unknown): RoyalRoadChapter[] {
  const chapters = (Array.isArray(entries) ? entries : [])
    .filter(isRecord)
    .flatMap(({ id: given, title, url, date }) => {
      if (typeof url !== 'string') return []
      const id = typeof given === 'string' && /^\d+$/.test(given) ? given : /\/chapter\/(\d+)/.exec(url)?.[1]
      if (!id) return []
      const time = typeof date === 'string' ? Date.parse(date) : date
      const publishedAt = typeof time === 'number' && Number.isFinite(time) ? time : null
      return { id, title: normalise(title) ?? 'Untitled Chapter', url: chapterPageUrl({ url }), publishedAt }
    })
  return uniqBy(chapters, ({ id }) => id)
}

/** Never throws: the page can post anything. */
export function parsePageMessage(text: string): RoyalRoadPageMessage {
  let parsed: unknown
  try {
    parsed = JSON.parse(text)
  } catch {
    return { type: 'error', message: 'Unreadable message from the page' }
  }
  const message = isRecord(parsed) ? parsed : {}
  const page = isRecord(message.page) ? message.page : {}
  switch (message.type) {
    case 'chapter': {
      const html = typeof page.html === 'string' ? page.html.trim() : ''
      if (!html) return { type: 'missing', title: 'Empty chapter' }
      return {
        type: 'chapter',
        page: { html, notesBefore: noteOf(page.notesBefore), notesAfter: noteOf(page.notesAfter) },
      }
    }
    case 'story': {
      const chapters = storyChapters(page.chapters)
      if (!chapters.length) return { type: 'missing', title: 'No chapters' }
      const cover = normalise(page.coverUrl)
      const coverUrl = cover && /^https?:/.test(cover) ? cover : null
      return {
        type: 'story',
        page: { title: normalise(page.title), author: normalise(page.author), coverUrl, chapters },
      }
    }
    case 'challenge':
      return { type: 'challenge' }
    case 'missing':
      return { type: 'missing', title: normalise(message.title) ?? '' }
    default:
      return { type: 'error', message: normalise(message.message) ?? 'Unknown message from the page' }
  }
}
