export interface Option {
  value: string
  label: string
  description?: string
  group?: string
  disabled?: boolean
}

/** The options without a group, and the others by group in the order in which the groups first appear. */
export function optionGroups(options: Option[]): {
  ungrouped: Option[]
  groups: { name: string; options: Option[] }[]
} {
  const groups = new Map<string, Option[]>()
  for (const option of options) {
    if (!option.group) continue
    const members = groups.get(option.group)
    if (members) members.push(option)
    else groups.set(option.group, [option])
  }
  return {
    ungrouped: options.filter(option => !option.group),
    groups: [...groups].map(([name, members]) => ({ name, options: members })),
  }
}

/**
 * The option that typed letters lead to, or -1. One letter typed again and again steps through the options
 * that begin with it.
 */
export function typedOption(options: Option[], typed: string, current: number): number {
  const text = typed.toLowerCase()
  const repeated = [...text].every(letter => letter === text[0])
  const wanted = repeated ? text[0] : text
  // More letters of one word may still mean the current option.
  const first = repeated ? current + 1 : Math.max(current, 0)
  for (let step = 0; step < options.length; step++) {
    const index = (first + step) % options.length
    if (options[index].label.toLowerCase().startsWith(wanted)) return index
  }
  return -1
}
