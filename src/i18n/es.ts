/*
 * Joins the Spanish JSON files into one dictionary, loaded together with this module.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./es/**/*.json', { eager: true, import: 'default' }))
