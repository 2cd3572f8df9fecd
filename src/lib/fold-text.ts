import { deburr } from 'es-toolkit/string'

const punctuation = /[!-*,-/:;=^_`{}~\u2013\u2014\u2018\u2019\u201C\u201D\u2026\u2032\u2033]/g

/**
 * For searching: lower case without accents and punctuation, so that "dvorak" finds "Dvořák", and "o'neil" and "oneil"
 * find "O’Neil". Sources write punctuation in many ways, and readers leave it out.
 */
export const foldText = (text: string): string =>
  (/^[ -~]*$/.test(text) ? text : deburr(text)).toLowerCase().replace(punctuation, '')
