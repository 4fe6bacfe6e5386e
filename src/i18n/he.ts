/*
 * Joins the Hebrew JSON files into the one table that lookups use.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./he/**/*.json', { eager: true, import: 'default' }))
