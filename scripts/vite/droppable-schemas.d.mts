/*
 * Gives TypeScript the types of the plain script beside it.
 */
import type { Plugin } from 'vite'

export const droppableFunctions: string[]
export function nameSchemaMaker(): Plugin
