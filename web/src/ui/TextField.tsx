import type { InputHTMLAttributes, Ref, TextareaHTMLAttributes } from 'react'
import { classes } from './classes'
import './field.css'
import { Icon, type LucideIcon } from './Icon'

interface TextFieldProps extends InputHTMLAttributes<HTMLInputElement> {
  icon?: LucideIcon
  invalid?: boolean
  ref?: Ref<HTMLInputElement>
}

/** One line of text on a rule. */
export function TextField({ icon, invalid, className, ref, ...rest }: TextFieldProps) {
  return (
    <span className={classes('rule', className)}>
      {icon && <Icon of={icon} />}
      <input
        ref={ref}
        type="text"
        autoComplete="off"
        spellCheck={false}
        aria-invalid={invalid || undefined}
        {...rest}
      />
    </span>
  )
}

interface TextAreaProps extends TextareaHTMLAttributes<HTMLTextAreaElement> {
  invalid?: boolean
  ref?: Ref<HTMLTextAreaElement>
}

/** Several lines of text. */
export function TextArea({ invalid, className, ref, ...rest }: TextAreaProps) {
  return (
    <textarea
      ref={ref}
      className={classes('write', className)}
      spellCheck={false}
      aria-invalid={invalid || undefined}
      {...rest}
    />
  )
}
