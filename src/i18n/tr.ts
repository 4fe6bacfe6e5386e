/*
 * Joins the default exports of the JSON files below ./tr, loaded eagerly, into one dictionary.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./tr/**/*.json', { eager: true, import: 'default' }))
