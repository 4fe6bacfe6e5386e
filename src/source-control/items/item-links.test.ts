/*
 * Checks how addresses are read as items of a host or as issues of Linear. Each result is joined
 * into one short text, and null stands for an address that is neither.
 */
import { expect, test } from 'vitest'
import { readItemLink, readLinearLink } from './item-links'

// In the "blob" row the owner would be "harbor/quay/blob". A slash there is accepted only with
// "/-/" in the path, hence null.
test.each([
  ['https://github.com/harbor/quay/issues/12#issuecomment-1', 'issue harbor quay 12'],
  ['https://github.com/harbor/quay/pull/7/files', 'pull harbor quay 7'],
  ['https://gitlab.example/tools/platform/beacon/-/merge_requests/3', 'pull tools/platform beacon 3'],
  ['https://gitlab.example/tools/beacon/-/issues/4', 'issue tools beacon 4'],
  ['https://github.com/harbor/caf%E9/issues/12', 'issue harbor caf%E9 12'],
  ['https://github.com/harbor/quay/issues', null],
  ['https://github.com/harbor/quay/blob/main/issues/12', null],
  ['https://ada@github.com/harbor/quay/issues/12', null],
  ['javascript:alert(1)', null],
])('%s', (address, expected) => {
  const link = readItemLink(address)
  expect(link && `${link.kind} ${link.owner} ${link.repo} ${link.number}`).toBe(expected)
})

// Both spellings give the same result, as the workspace is lowered and the identifier raised.
test.each([
  ['https://linear.app/north/issue/eng-12/the-lamp-is-dark#comment-1', 'north ENG-12'],
  ['https://linear.app/North/issue/ENG-12', 'north ENG-12'],
  ['https://linear.app/north/team/ENG/all', null],
  ['https://linear.app.example/north/issue/ENG-12', null],
])('%s', (address, expected) => {
  const link = readLinearLink(address)
  expect(link && `${link.urlKey} ${link.identifier}`).toBe(expected)
})
