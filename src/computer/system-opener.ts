import { spawn } from "node:child_process";
import os from "node:os";
import { getUserEnvironment } from "./environment.ts";
import { hasStarted, PATIENCE_MS } from "./has-started.ts";

export type LocalTargetType = "local_file" | "local_folder";

/**
 * The script is the same for every target: the target travels in the environment, so no character of it is ever read as
 * part of a command. A program starts in its own folder, where scripts look for what belongs to them. The host ends once
 * it has started and its window was asked to the front.
 */
const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
$target = $env:TAMSEL_ATTACHMENT_TARGET
if ([string]::IsNullOrWhiteSpace($target)) { throw 'Attachment target is missing.' }
$start = New-Object System.Diagnostics.ProcessStartInfo
$start.UseShellExecute = $true
$start.WindowStyle = 'Normal'
if ($env:TAMSEL_ATTACHMENT_TYPE -eq 'local_folder') {
  $start.FileName = 'explorer.exe'
  $start.Arguments = '/n,"' + $target + '"'
} else {
  $start.FileName = $target
  $start.Verb = 'Open'
  if ([System.IO.File]::Exists($target)) { $start.WorkingDirectory = [System.IO.Path]::GetDirectoryName($target) }
}
$process = [System.Diagnostics.Process]::Start($start)
Start-Sleep -Milliseconds 250
try {
  if ($process -and -not $process.HasExited) {
    [void](New-Object -ComObject WScript.Shell).AppActivate($process.Id)
  }
} catch {}
`;
const WINDOWS_ARGUMENTS = ["-NoProfile", "-NonInteractive", "-WindowStyle", "Hidden", "-Command", WINDOWS_SCRIPT];

/**
 * Opens a file, folder, program or address as a double click would, and completes when the system's opener took it.
 * A failure carries `code`: the opener's exit status, or the system's error name when it did not start.
 * On Windows a folder given as such opens in a window of its own.
 */
export function openWithSystem(target: string, type: LocalTargetType = "local_file"): Promise<void> {
  if (process.platform === "win32") {
    const environment = { TAMSEL_ATTACHMENT_TARGET: target, TAMSEL_ATTACHMENT_TYPE: type };
    return startOpener("powershell.exe", WINDOWS_ARGUMENTS, environment);
  }
  // No shell reads the name: "~" is still to be replaced, and a leading dash would make it an option.
  const name = target.replace(/^~(?=\/|$)/, () => os.homedir()).replace(/^-/, "./-");
  return startOpener(process.platform === "darwin" ? "open" : "xdg-open", [name], {}, PATIENCE_MS);
}

function startOpener(
  program: string,
  args: string[],
  environment: Record<string, string>,
  patienceMs?: number,
): Promise<void> {
  const opener = spawn(program, args, {
    env: { ...getUserEnvironment(), ...environment },
    stdio: "ignore",
    windowsHide: true,
    // What it opens must outlive this program.
    detached: process.platform !== "win32",
  });
  return hasStarted(opener, patienceMs);
}
