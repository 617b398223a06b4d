/**
 * Runs while the application is being replaced, so it stands alone. Every text comes from its configuration file, never
 * from the command line.
 */
export const SPLASH_SCRIPT = `param([Parameter(Mandatory = $true)][string]$ConfigPath)
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms
Add-Type -AssemblyName System.Drawing

$config = [IO.File]::ReadAllText($ConfigPath, [Text.Encoding]::UTF8) | ConvertFrom-Json
$appName = [IO.Path]::GetFileNameWithoutExtension([string]$config.appExe)
$state = @{ Phase = 'closing'; Started = Get-Date; Installing = $null; Seen = $null; Told = $false }

function Test-Running([int]$Id) {
  if ($Id -le 0) { return $false }
  return $null -ne (Get-Process -Id $Id -ErrorAction SilentlyContinue)
}

$form = New-Object System.Windows.Forms.Form
$form.FormBorderStyle = 'None'
$form.StartPosition = 'Manual'
$form.Bounds = [System.Windows.Forms.Screen]::PrimaryScreen.Bounds
$form.TopMost = $true
$form.ShowInTaskbar = $false
$form.BackColor = [System.Drawing.Color]::FromArgb(14, 20, 32)
$form.Cursor = [System.Windows.Forms.Cursors]::WaitCursor

function New-Line([string]$Text, [single]$Points, [System.Drawing.Color]$Color) {
  $label = New-Object System.Windows.Forms.Label
  $label.AutoSize = $false
  $label.UseMnemonic = $false
  $label.Text = $Text
  $label.TextAlign = 'MiddleCenter'
  $label.Font = New-Object System.Drawing.Font('Segoe UI', $Points)
  $label.ForeColor = $Color
  $label.Width = $form.ClientSize.Width
  $label.Height = [int]($Points * 2.4)
  $form.Controls.Add($label)
  return $label
}

$white = [System.Drawing.Color]::FromArgb(240, 243, 248)
$light = [System.Drawing.Color]::FromArgb(190, 198, 210)
$grey = [System.Drawing.Color]::FromArgb(130, 140, 156)
$title = New-Line ('{0}  {1}' -f $config.title, $config.version) 26 $white
$step = New-Line ([string]$config.closing) 15 $light
$bar = New-Object System.Windows.Forms.ProgressBar
$bar.Size = New-Object System.Drawing.Size(520, 14)
$bar.Minimum = 0
$bar.Maximum = 100
$bar.Value = 2
$form.Controls.Add($bar)
$hint = New-Line ([string]$config.hint) 11 $grey

$gap = 14
$rows = @($title, $step, $bar, $hint)
$height = ($rows | Measure-Object -Property Height -Sum).Sum + $gap * ($rows.Count - 1)
$top = [int](($form.ClientSize.Height - $height) * 0.4)
foreach ($row in $rows) {
  $row.Top = $top
  $row.Left = [int](($form.ClientSize.Width - $row.Width) / 2)
  $top += $row.Height + $gap
}

$timer = New-Object System.Windows.Forms.Timer
$timer.Interval = 400
$timer.Add_Tick({
  try {
    if (-not $state.Told) {
      $state.Told = $true
      [IO.File]::WriteAllText([string]$config.readyPath, 'ok')
    }
    $now = Get-Date
    $elapsed = ($now - $state.Started).TotalSeconds
    if ($elapsed -gt 600) { $form.Close(); return }
    if ($state.Phase -eq 'closing') {
      $bar.Value = [Math]::Min(8, 2 + [int][Math]::Round($elapsed))
      if (-not (Test-Running $config.appPid)) {
        $state.Phase = 'installing'
        $state.Installing = $now
        $step.Text = [string]$config.installing
      }
    }
    elseif ($state.Phase -eq 'installing') {
      $t = ($now - $state.Installing).TotalSeconds
      $bar.Value = [Math]::Min(95, [int][Math]::Round(8 + 87 * (1 - [Math]::Exp(-$t / 25))))
      if (-not (Test-Running $config.installerPid)) {
        $state.Phase = 'restarting'
        $bar.Value = 100
        $step.Text = [string]$config.restarting
      }
    }
    elseif ($null -ne $state.Seen) {
      if (($now - $state.Seen).TotalSeconds -ge 1.2) { $form.Close() }
    }
    else {
      # The window may belong to the browser that shows it.
      $new = Get-Process -ErrorAction SilentlyContinue | Where-Object {
        $_.Id -ne $config.appPid -and $_.Id -ne $PID -and $_.MainWindowHandle -ne 0 -and
        ($_.ProcessName -eq $appName -or $_.MainWindowTitle -eq 'ZoltPos')
      }
      if ($new) { $state.Seen = $now }
    }
  }
  catch { }
})
$form.Add_Shown({ $form.Activate(); $timer.Start() })
$form.Add_FormClosed({ $timer.Stop() })
[System.Windows.Forms.Application]::Run($form)
Remove-Item -LiteralPath $ConfigPath -Force -ErrorAction SilentlyContinue
`
