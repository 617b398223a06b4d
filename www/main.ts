import './shell/connect'

// Everything else takes its way to the main process when it is loaded, so that has to be there before.
void import('./app/start')
