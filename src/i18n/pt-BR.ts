/*
 * Joins the Brazilian Portuguese JSON files into one dictionary when loaded.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./pt-BR/**/*.json', { eager: true, import: 'default' }))
