import { ArrowLeft } from 'lucide-react'
import { useRef, useState } from 'react'
import { addresses } from '../../host/addresses'
import { router } from '../../host/router'
import type { CanvasRuntime } from '../../host/runtime'
import { createSettings } from '../../store/settings/settings'
import { IconButton } from '../../ui/Button'
import { settingsTabs } from '../frame/navigation'
import { settingsTabId, useSettingsTab } from '../frame/SettingsTabs'
import { AccountTab } from './account/AccountTab'
import { HostedNote } from './account/HostedNote'
import type { UnfinishedModel } from './models/ModelForm'
import { ModelsTab } from './models/ModelsTab'
import { ProvidersTab } from './providers/ProvidersTab'
import { SharedLibraryPanel } from './SharedLibraryPanel'
import { StoragePanel } from './StoragePanel'
import '../records.css'
import './settings.css'
import { TransferButtons, TransferNote, useTransfer } from './transfer'
import { UpdateCard } from './UpdateCard'

export function SettingsPage({ runtime: { request } }: { runtime: CanvasRuntime }) {
  const tab = useSettingsTab()
  const [settings] = useState(() => createSettings(request))
  const [revision, setRevision] = useState(0)
  const transfer = useTransfer(request, () => setRevision(last => last + 1))
  /** Closes what a tab shows in place of its list; false when there is nothing. */
  const stepBack = useRef<(() => boolean) | null>(null)
  const unfinished = useRef<UnfinishedModel | null>(null)
  /** Where a tab puts what belongs into the heading. */
  const [heading, setHeading] = useState<HTMLElement | null>(null)
  const hasTransfer = tab === 'providers' || tab === 'models'

  const back = () => {
    if (stepBack.current?.()) return
    if (window.history.length > 1) router.back()
    else router.push(addresses.library)
  }

  return (
    <main className="page settings">
      <header>
        <IconButton icon={ArrowLeft} size={20} label="返回上一层设置" onClick={back} />
        <h1 className="page-title">{settingsTabs.find(({ key }) => key === tab)?.label}</h1>
        {hasTransfer && <TransferButtons transfer={transfer} />}
        {tab === 'wallet' && <div ref={setHeading} className="heading-end" />}
      </header>
      {hasTransfer && <TransferNote transfer={transfer} />}
      {hasTransfer && <HostedNote request={request} />}
      <div
        key={`${tab} ${revision}`}
        id="settings-panel"
        role="tabpanel"
        aria-labelledby={settingsTabId(tab ?? '')}
      >
        {tab === 'providers' && <ProvidersTab settings={settings} />}
        {tab === 'models' && <ModelsTab {...{ settings, stepBack, unfinished }} />}
        {tab === 'wallet' && <AccountTab request={request} heading={heading} />}
        {tab === 'storage' && <StoragePanel />}
        {tab === 'shared-library' && <SharedLibraryPanel request={request} />}
        {tab === 'updates' && <UpdateCard />}
      </div>
    </main>
  )
}
