/*
 * Draws the small icon of a project in one of two ways: its image, tinted for the current theme,
 * or a badge with a symbol or letter. The badge also stands in for the image as long as that can't
 * be shown. With a label the icon gets a tooltip and a name for screen readers; without one it is
 * hidden from them.
 */
import { selectCurrentTheme, useThemeStore } from '../../theme/theme-store'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { iconBackgroundForColor, projectIconNames, resolveProjectColor } from './project-appearance'
import { ProjectIconImage } from './project-icon-image'
import { projectDisplayName, type ProjectRecord } from './project-records'

type IconProject = Pick<ProjectRecord, 'id' | 'label' | 'icon' | 'color' | 'iconImage' | 'iconBackground'> & { path?: string }

type ProjectIconProps = {
  project: IconProject
  /** Where the project's name doesn't stand beside the icon. */
  label?: string
  className?: string
}

/** The project's image or symbol, else the first letter of its name. */
export function ProjectIcon({ project, label, className }: ProjectIconProps) {
  const icon = (
    <span
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
      className={mergeClassNames('flex size-4 shrink-0 overflow-hidden rounded-sm', className)}
    >
      {project.iconImage ? <ThemedImage project={project} /> : <Badge project={project} />}
    </span>
  )
  if (!label) return icon
  return (
    <Tooltip>
      <TooltipTrigger asChild>{icon}</TooltipTrigger>
      <TooltipContent>
        <bdi>{label}</bdi>
      </TooltipContent>
    </Tooltip>
  )
}

/**
 * A component of its own, so that only icons with an image subscribe to the theme. Variant and
 * foreground colour go into the request, so a change of theme asks for another picture.
 */
function ThemedImage({ project }: { project: IconProject }) {
  const { metadata, colors } = useThemeStore(selectCurrentTheme)
  return (
    <span className="flex size-full" style={{ background: project.iconBackground ?? iconBackgroundForColor(project.color) ?? undefined }}>
      <ProjectIconImage
        project={project}
        options={{ themeVariant: metadata.variant, iconColor: colors.surface.foreground }}
        className="size-full object-contain"
        fallback={<Badge project={project} />}
      />
    </span>
  )
}

function Badge({ project }: { project: IconProject }) {
  // Destructuring takes the first code point, so a character outside the basic plane isn't cut in
  // half. A label of blanks counts as none: with the path "/a/web" the badge shows "W".
  const [letter] = project.label?.trim() || (project.path ? projectDisplayName(project.path) : '')
  // A key that names no known symbol falls back to the letter, and the folder appears when there
  // is no letter either.
  const symbol = projectIconNames[project.icon ?? ''] ?? (letter ? null : 'folder')
  // Undefined leaves the property out of the inline style, so the muted colours of the classes
  // stay in force.
  const style = { color: resolveProjectColor(project.color) ?? undefined, background: iconBackgroundForColor(project.color) ?? undefined }
  return (
    <span
      className="grid size-full place-items-center bg-active text-[0.625rem] leading-none font-semibold text-muted-foreground"
      style={style}
    >
      {symbol ? <Icon name={symbol} className="size-3" /> : letter?.toUpperCase()}
    </span>
  )
}
