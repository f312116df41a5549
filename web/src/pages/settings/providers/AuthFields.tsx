import type { AuthMode } from '../../../api/settings'
import type { ConnectionDraft } from '../../../store/settings/connection-form'
import { authModes } from '../../../store/settings/gateways'
import { Field } from '../../../ui/Field'
import { Select } from '../../../ui/Select'
import { TextField } from '../../../ui/TextField'

interface Props {
  draft: ConnectionDraft
  onChange: (change: Partial<ConnectionDraft>) => void
  thresholdLabel: string
}

/** How a connection sends its key, and how large a picture it takes. */
export function AuthFields({ draft, onChange, thresholdLabel }: Props) {
  return (
    <div className="field-pairs">
      <Field label="鉴权方式">
        {control => (
          <Select
            {...control}
            options={[...authModes]}
            value={draft.authMode}
            onChange={mode => onChange({ authMode: mode as AuthMode })}
          />
        )}
      </Field>
      <Field label={thresholdLabel}>
        {control => (
          <TextField
            {...control}
            inputMode="decimal"
            placeholder="自动"
            value={draft.threshold}
            onChange={event => onChange({ threshold: event.target.value })}
          />
        )}
      </Field>
      {draft.authMode === 'custom-header' && (
        <>
          <Field label="鉴权请求头名称">
            {control => (
              <TextField
                {...control}
                required
                maxLength={128}
                value={draft.authHeaderName}
                onChange={event => onChange({ authHeaderName: event.target.value })}
              />
            )}
          </Field>
          <Field label="密钥前缀（选填）">
            {control => (
              <TextField
                {...control}
                maxLength={100}
                value={draft.authHeaderPrefix}
                onChange={event => onChange({ authHeaderPrefix: event.target.value })}
              />
            )}
          </Field>
        </>
      )}
    </div>
  )
}
