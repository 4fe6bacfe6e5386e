import type { ComponentType } from 'react'
import { lateEntries } from '../../ui/late-entries'

/** Further accounts, each section a card of its own. The room that works with them enters it. */
export const accountSections = lateEntries<ComponentType>()
