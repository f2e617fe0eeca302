/*
 * Builds the PowerShell command for a tray icon that speaks the same line protocol. The script's
 * thread is busy with the Windows Forms message loop, so a timer checks every 100 ms whether the
 * pending read is done, rebuilds the menu from its line and starts the next read. A null line
 * means that the input has ended, and leaves the loop.
 */
import { type Command, powerShell } from '../system/programs.ts';
import type { TrayOptions } from '../types.ts';

// The console's own reader blocks even in ReadLineAsync, so the input is read through a stream.
const TRAY = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
function Add-Items($items, $nodes) {
  foreach ($node in $nodes) {
    if ($node.isSeparator) { [void]$items.Add('-'); continue }
    $item = New-Object Windows.Forms.ToolStripMenuItem
    $item.Text = $node.label.Replace('&', '&&')
    $item.Enabled = $node.isEnabled
    $item.Tag = $node.id
    $item.add_Click({ [Console]::WriteLine($this.Tag) })
    Add-Items $item.DropDownItems $node.children
    [void]$items.Add($item)
  }
}
$icon = New-Object Windows.Forms.NotifyIcon
$picture = [Drawing.Bitmap]::new([Drawing.Image]::FromFile($request.iconPath), 32, 32)
$icon.Icon = [Drawing.Icon]::FromHandle($picture.GetHicon())
$icon.Text = $request.tooltip
$icon.ContextMenuStrip = New-Object Windows.Forms.ContextMenuStrip
$icon.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::WriteLine('click') } })
$icon.add_MouseDoubleClick({ if ($_.Button -eq 'Left') { [Console]::WriteLine('double-click') } })
$icon.Visible = $true
$reader = New-Object IO.StreamReader ([Console]::OpenStandardInput())
$script:line = $reader.ReadLineAsync()
$timer = New-Object Windows.Forms.Timer -Property @{ Interval = 100; Enabled = $true }
$timer.add_Tick({
  if (-not $script:line.IsCompleted) { return }
  if ($null -eq $script:line.Result) { [Windows.Forms.Application]::Exit(); return }
  $icon.ContextMenuStrip.Items.Clear()
  Add-Items $icon.ContextMenuStrip.Items (ConvertFrom-Json $script:line.Result)
  $script:line = $reader.ReadLineAsync()
})
[Console]::WriteLine('ready')
[Windows.Forms.Application]::Run()
$icon.Dispose()`;

/**
 * The script doubles "&" in labels, as Windows Forms takes a single one for the mark of an access
 * key: "Save & Exit" is set as "Save && Exit".
 */
export function getTrayCommand({ iconPath, tooltip }: TrayOptions): Command {
  return powerShell(TRAY, { iconPath, tooltip });
}
