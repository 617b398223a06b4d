import { useEffect, useLayoutEffect } from 'react'
import { useNavigate } from 'react-router'

/** Takes the place of the present address before anything is painted: an empty screen in between would flash. */
export function Redirect({ to }: { to: string }) {
  const navigate = useNavigate()
  useLayoutEffect(() => void navigate(to, { replace: true }), [navigate, to])
  // At the start the router hears of it only now.
  useEffect(() => void navigate(to, { replace: true }), [navigate, to])
  return null
}
