import type { ComponentType } from 'react'
import { lateEntries } from '../../ui/late-entries'

/** Rows about the workspace at Linear that is in use. The room that works with its issues enters them. */
export const linearSections = lateEntries<ComponentType<{ workspaceId: string }>>()
