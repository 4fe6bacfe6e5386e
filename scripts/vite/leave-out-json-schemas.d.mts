/*
 * Types the maker of a build plugin for schema code.
 */
import type { Plugin } from 'vite'

export function leaveOutJsonSchemas(): Plugin
