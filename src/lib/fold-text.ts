import { deburr } from 'es-toolkit/string'

/** For comparing what a person types with what is written: "Dvořák" is found by "dvorak". */
export const foldText = (text: string): string => (/^[ -~]*$/.test(text) ? text : deburr(text)).toLowerCase()
