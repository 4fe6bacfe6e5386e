import { expect, test } from 'vitest'
import { builtInCategories } from '../../../../server/routing/routing-file'
import { english } from '../../../i18n/en'
import { wordsOf } from './categories'

test("the server's categories are worded by the window, which says the same in English, until somebody words one anew", () => {
  for (const template of builtInCategories) {
    const { name, description } = template
    expect(wordsOf(template, template, (key) => english[key])).toEqual({ name, description })
    expect(wordsOf(template, template, (key) => key).name).toBe(`settings.routing.builtin.${template.id}.name`)
    expect(wordsOf({ name, description: 'Mine' }, template, (key) => key)).toEqual({ name, description: 'Mine' })
  }
})
