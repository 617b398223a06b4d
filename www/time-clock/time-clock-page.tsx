/*
 * Chooses between the personal and the team time clock by two feature flags. Without
 * `module.zolttydle` the team view is the whole page; with it the personal view comes first, and a
 * button that swaps the two appears when `module.staff_shifts` is on as well.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useFlag } from '../state/config'
import { Button } from '../ui/button'
import { PersonalClockView } from './personal-clock'
import { forgetPunch } from './punch'
import { TeamClockView } from './team-clock'

/** Linked staff begin on their own clock; the team's is one tap away where there is one. */
export default function Pointeuse() {
  const { t } = useTranslation()
  const personal = useFlag('module.zolttydle')
  const team = useFlag('module.staff_shifts')
  const [showTeam, setShowTeam] = useState(false)
  // `forgetPunch` is returned as the effect's cleanup, so it runs on leaving the page and not on
  // opening it.
  useEffect(() => forgetPunch, [])
  if (!personal) return <TeamClockView />
  return (
    <div className="relative h-full">
      <div className="h-full overflow-y-auto">{showTeam ? <TeamClockView /> : <PersonalClockView />}</div>
      {team && (
        <Button
          variant="outline"
          size="lg"
          className="absolute right-6 bottom-6 shadow-lg"
          onClick={() => setShowTeam(!showTeam)}
        >
          {t(showTeam ? 'time_clock.my_view' : 'time_clock.team_view')}
        </Button>
      )}
    </div>
  )
}
