import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { oneAtATime } from '../shell/turns'
import { useRested } from '../ui/resting-hand'
import { Banner } from './banner'

const POLL_MS = 15_000

/** Says on every screen that receipts have no fiscal value. */
export function TrainingBanner() {
  const { t } = useTranslation()
  return useRested(useTraining()) && <Banner>{t('pos.training_banner')}</Banner>
}

/** Whether the Belgian module is on and in training; a failed question leaves what was known. */
function useTraining() {
  const [training, setTraining] = useState(false)
  useEffect(() => {
    let ended = false
    const ask = oneAtATime(async () => {
      try {
        const config: { be?: { sceEnabled?: boolean; training?: boolean } } | null =
          await api.invoke('fdm:config:get')
        if (!ended) setTraining(Boolean(config?.be?.sceEnabled && config.be.training))
      } catch {
        // The next question tells.
      }
    })
    void ask()
    const timer = setInterval(ask, POLL_MS)
    window.addEventListener('focus', ask)
    return () => {
      ended = true
      clearInterval(timer)
      window.removeEventListener('focus', ask)
    }
  }, [])
  return training
}
