/*
 * Types the chunk grouping, the chunk name test and a plugin.
 */
import type { Plugin, Rolldown } from 'vite'

export function startChunks(): Rolldown.OutputOptions['codeSplitting']
export function isStartChunk(fileName: string): boolean
export function fetchFirstScreenEarly(): Plugin
