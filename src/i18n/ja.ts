/*
 * Joins the Japanese JSON files; for a repeated key the later file wins.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./ja/**/*.json', { eager: true, import: 'default' }))
