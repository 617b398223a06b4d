import type { MessageBox } from './host'

const asHtml = (text: string) =>
  text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`).replace(/\n/g, '<br>')

/** A question of the till itself, for moments in which its interface doesn't run. */
export const messagePage = ({ message, detail, buttons, preset, cancel }: MessageBox) => `<!doctype html>
<meta charset="utf-8">
<style>
  body { margin: 0; padding: 32px; min-height: 100vh; box-sizing: border-box; display: flex; flex-direction: column;
    font: 16px/1.5 system-ui, sans-serif; color: #1c2733; background: #f6f7f9 }
  h1 { font-size: 20px; margin: 0 0 12px }
  p { margin: 0; flex: 1; overflow: auto }
  div { display: flex; gap: 12px; justify-content: flex-end; padding-top: 24px }
  button { height: 48px; padding: 0 24px; border: 1px solid #c5ccd4; border-radius: 10px; font: inherit; background: #fff }
  button:focus { outline: 3px solid #2563eb }
</style>
<h1>${asHtml(message)}</h1><p>${asHtml(detail ?? '')}</p>
<div>${buttons.map((label, index) => `<button onclick="zoltShell('${index}')"${index === preset ? ' autofocus' : ''}>${asHtml(label)}</button>`).join('')}</div>
<script>onkeydown = (event) => { if (event.key === 'Escape') zoltShell('${cancel}') }</script>`

/** Shown for a moment, until the window is sent on to its real address. */
export const OPENING_PAGE = '<!doctype html><title>ZoltPOS</title><body style="background:#0a0e1a">'
