/*
 * Joins the Polish JSON files; their keys all share one flat table.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./pl/**/*.json', { eager: true, import: 'default' }))
