/*
 * Folds both sides and looks for the typed text within the written one, so the start of a word is
 * enough: "한국" finds "한국어". Typed accents are folded as well, which is why "schriftgrösse" finds
 * "Schriftgröße".
 */
import { expect, test } from 'vitest'
import { foldText } from './fold-text'

test.each([
  ['tamano', 'Tamaño', true],
  ['cafe', 'cafe\u0301', true],
  ['haslo', 'Hasło', true],
  ['schriftgrösse', 'Schriftgröße', true],
  ['malmo da nang', 'Malmø Đà Nẵng', true],
  [`marta's "gull"`, 'Marta’s „Gull“', true],
  ['tide 2', 'Ｔｉｄｅ ２', true],
  ['isik', 'IŞIK, ışık, İşik', true],
  ['اظهار الاشعارات', 'إظهار الإشعارات', true],
  ['مدرسة', 'مَدْرَسَة', true],
  ['שלום', 'שָׁלוֹם', true],
  ['한국', '한국어', true],
  // Here the marks are what tells one word from another.
  ['ที่', 'ทำ', false],
  ['की', 'का', false],
  ['か', 'が', false],
])('whoever types %j finds %j: %j', (typed, written, isFound) => {
  expect(foldText(written).includes(foldText(typed))).toBe(isFound)
})
