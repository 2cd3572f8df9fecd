import { deburr } from 'es-toolkit/string'

/** For searching: lower case without accents, so that "dvorak" finds "Dvořák". */
export const foldText = (text: string): string => (/^[ -~]*$/.test(text) ? text : deburr(text)).toLowerCase()
