/*
 * Joins the default exports of the JSON files below ./uk, loaded eagerly, into one dictionary.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./uk/**/*.json', { eager: true, import: 'default' }))
