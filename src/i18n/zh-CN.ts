/*
 * Joins the default exports of the JSON files below ./zh-CN, loaded eagerly, into one dictionary.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./zh-CN/**/*.json', { eager: true, import: 'default' }))
