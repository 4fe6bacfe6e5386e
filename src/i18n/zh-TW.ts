/*
 * Joins the default exports of the JSON files below ./zh-TW, loaded eagerly, into one dictionary.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./zh-TW/**/*.json', { eager: true, import: 'default' }))
