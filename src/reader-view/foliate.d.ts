/** What we use of foliate-js 1.0.1, which brings no types of its own. */
declare module 'foliate-js/paginator.js' {
  export class Paginator extends HTMLElement {}
}
declare module 'foliate-js/fixed-layout.js' {
  export class FixedLayout extends HTMLElement {}
}
