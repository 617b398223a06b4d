import './shell/connect'

// Everything else takes its way to the main process when it is loaded, so that has to be there before.
import('./app/start').catch((error) => {
  console.error('[start]', error)
  loadAnew()
})
