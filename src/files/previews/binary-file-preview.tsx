/*
 * Shows a file's type and size in the info bar and, below it, a placeholder with the name, a
 * description and the download control handed in by the caller.
 */
import type { ReactNode } from 'react'
import { formatFileSize } from '../../i18n/file-size'
import { useI18n } from '../../i18n/i18n-provider'
import { fileExtension } from '../../lib/file-kinds'
import { Placeholder } from '../../ui/placeholder'
import { ArtifactInfoBar } from './artifact-info-bar'

type BinaryFilePreviewProps = { name: string; path: string; sizeBytes: number | undefined; download: ReactNode }

/** Stands in for a file that nothing here can show. */
export function BinaryFilePreview({ name, path, sizeBytes, download }: BinaryFilePreviewProps) {
  const { t } = useI18n()
  // An empty extension has two effects: the bar leaves the item out, and the description without a
  // type is chosen.
  const extension = fileExtension(path).toUpperCase()
  return (
    <div className="flex h-full min-h-0 flex-col">
      <ArtifactInfoBar items={[extension, formatFileSize(sizeBytes)]} />
      <Placeholder icon="file" title={<bdi className="wrap-anywhere">{name}</bdi>} action={download}>
        {extension ? t('filesView.artifact.binary.descriptionWithType', { extension }) : t('filesView.artifact.binary.description')}
      </Placeholder>
    </div>
  )
}
