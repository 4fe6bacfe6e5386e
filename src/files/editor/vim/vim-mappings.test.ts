/*
 * Checks how lines of a vim configuration become mappings, which lines are reported as not
 * understood, and how key names are brought into the spelling the editor knows.
 */
import { expect, it } from 'vitest'
import { parseVimMappings, spellKeys } from './vim-mappings'

it.each<[line: string, contexts: string, lhs: string, rhs: string, recursive: boolean]>([
  ['inoremap jk <Esc>', 'insert', 'jk', '<Esc>', false],
  ['map Y y$', 'normal visual operatorPending', 'Y', 'y$', true],
  ['nmap <silent> <Buffer> j gj', 'normal', 'j', 'gj', true],
  ['nmap <leader>x :w<CR>', 'normal', '<leader>x', ':w<CR>', true],
  ['nmap <space> j', 'normal', '<space>', 'j', true],
  ['  xnoremap  p   "_dP  ', 'visual', 'p', '"_dP', false],
])('reads %s', (line, contexts, lhs, rhs, recursive) => {
  // One line gives a mapping for each of its modes, in this order: "map" yields three.
  const mappings = contexts.split(' ').map((context) => ({ context, lhs, rhs, recursive }))
  expect(parseVimMappings(line)).toEqual({ mappings, invalidLines: [] })
})

it('tells which lines it does not understand', () => {
  // Numbers count from 1 and include the comment and the blank line, which are no errors
  // themselves, so the first bad line is 3.
  const lines = ['" a comment', '', 'nmap <expr> j gj', 'nmap :w :write', 'NMAP j gj', 'nmap j', 'set number', 'nmap j gj']
  expect(parseVimMappings(lines.join('\r\n')).invalidLines).toEqual([3, 4, 5, 6, 7])
})

// Only names of keys change: "<div>" and a single "<" stay as written.
it.each([
  ['<esc>', '<Esc>'],
  ['<leader>x', '\\x'],
  ['<c-p><C-W>h', '<C-p><C-w>h'],
  ['<c-space><Enter>', '<C-Space><CR>'],
  [':s/<div>/a < b/<cr>', ':s/<div>/a < b/<CR>'],
])('the editor knows %s as %s', (written, known) => {
  expect(spellKeys(written)).toBe(known)
})
