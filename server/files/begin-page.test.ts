/*
 * Checks that the script goes right behind what beforePage matches at the start, and that
 * everything after it comes out unchanged.
 */
import { expect, test } from 'vitest'
import { beginPage } from './begin-page'

/**
 * Three characters, one for each byte of the mark, which is how the pattern looks for it.
 */
const byteOrderMark = '\xef\xbb\xbf'

test.each([
  ['', '<h1>Harbor</h1>'],
  [byteOrderMark, '<html><!doctype html>'],
  ['<!DOCTYPE html>', '\n<html>'],
  [`${byteOrderMark}\n<!-- > by hand -->\n<!doctype html>`, '<html>'],
  ['<?xml version="1.0"?>\n<!DOCTYPE html PUBLIC "-//W3C//DTD XHTML 1.0 Strict//EN"\n"xhtml1-strict.dtd">', '<html>'],
  // This comment ends at once, and the script is one.
  ['', '<!--><script>first()</script>--><!doctype html>'],
])('a script comes first, but leaves a page its encoding and its layout: %j', (start, rest) => {
  expect(beginPage(start + rest, 'ours()')).toBe(`${start}<script>ours()</script>${rest}`)
})
