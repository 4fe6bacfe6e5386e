import { lateModule } from '../../ui/late-module'

/** The editor with its library, and the lists that it suggests from. Of all late code it is wanted first. */
export const fullEditor = lateModule(
  async () => {
    const [{ ComposerEditor }, { isStyled }, { Suggestions }] = await Promise.all([
      import('./composer-editor'),
      import('./highlighting/collect-ranges'),
      import('./suggestions/suggestions'),
    ])
    return { ComposerEditor, isStyled, Suggestions }
  },
  { isUrgent: true },
)
