/*
 * Types the two plugin makers that deal with grammar files.
 */
import type { Plugin } from 'vite'

export function leaveGrammarsToFiles(): Plugin
export function bringGrammars(): Plugin
