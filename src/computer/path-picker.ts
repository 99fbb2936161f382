import { execFile } from "node:child_process";
import { Router } from "express";
import { errorMessage } from "../../model/coded-error.ts";
import type { LinkType } from "../../model/dashboard.ts";
import { toText } from "../../model/json.ts";
import { getUserEnvironment } from "./environment.ts";

const FOLDER_CHOOSER = `
$dialog = New-Object System.Windows.Forms.FolderBrowserDialog
$dialog.Description = 'Выбери папку'
$dialog.ShowNewFolderButton = $false
`;

type LocalPathType = Exclude<LinkType, "url">;

const CHOOSERS: Readonly<Record<LocalPathType, { chooser: string; chosen: string }>> = {
  folder: { chooser: FOLDER_CHOOSER, chosen: "SelectedPath" },
  file: { chooser: fileChooser("Выбери файл", "Все файлы (*.*)|*.*"), chosen: "FileName" },
  command: {
    // The shortcut itself, not the program that it leads to: it may start that with arguments.
    chooser: `${fileChooser(
      "Выбери приложение или командный файл",
      "Приложения (*.exe;*.bat;*.cmd;*.lnk)|*.exe;*.bat;*.cmd;*.lnk|Все файлы (*.*)|*.*",
    )}$dialog.DereferenceLinks = $false`,
    chosen: "FileName",
  },
};

export const dialogRouter = Router();

dialogRouter.post("/select", async (request, response) => {
  const type = toText(request.body?.type).trim();
  if (!isLocalPathType(type)) {
    const error = "Выбран неподдерживаемый тип локального пути.";
    response.status(400).json({ error, code: "UNSUPPORTED_DIALOG_TYPE" });
    return;
  }
  try {
    response.json({ status: "ok", path: (await selectLocalPath(type)) ?? "" });
  } catch (error) {
    console.error("Не удалось открыть окно выбора:", error);
    const message = errorMessage(error) || "Не удалось открыть окно выбора";
    response.status(400).json({ error: message, code: "DIALOG_SELECT_FAILED" });
  }
});

/** Shows the system's own chooser in front of all windows; null when the user cancels it. */
export function selectLocalPath(type: string): Promise<string | null> {
  if (!isLocalPathType(type)) return Promise.reject(new Error("Неподдерживаемый тип выбора"));
  const script = Buffer.from(chooserScript(type), "utf16le").toString("base64");
  const args = ["-NoLogo", "-NoProfile", "-STA", "-ExecutionPolicy", "Bypass", "-EncodedCommand", script];
  const options = { encoding: "utf8", windowsHide: false, env: getUserEnvironment() } as const;
  return new Promise((resolve, reject) => {
    execFile("powershell.exe", args, options, (error, output, errorOutput) => {
      if (!error) {
        resolve(output.trim() || null);
        return;
      }
      // With an exit status the error's own message only repeats the command.
      const systemMessage = typeof error.code === "number" ? "" : error.message;
      reject(new Error(errorOutput.trim() || systemMessage || "PowerShell dialog failed"));
    });
  });
}

function isLocalPathType(type: string): type is LocalPathType {
  return Object.hasOwn(CHOOSERS, type);
}

function chooserScript(type: LocalPathType): string {
  const { chooser, chosen } = CHOOSERS[type];
  return `
$utf8 = New-Object System.Text.UTF8Encoding $false
[Console]::OutputEncoding = $utf8
$OutputEncoding = $utf8
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object System.Windows.Forms.Form
$owner.Width = 1
$owner.Height = 1
$owner.TopMost = $true
$owner.StartPosition = 'CenterScreen'
$owner.ShowInTaskbar = $false
$owner.WindowState = 'Minimized'
try {
  $owner.Show()
  ${chooser.trim()}
  if ($dialog.ShowDialog($owner) -eq [System.Windows.Forms.DialogResult]::OK) {
    [Console]::Out.Write($dialog.${chosen})
  }
} finally {
  $owner.Dispose()
}
`;
}

function fileChooser(title: string, filter: string): string {
  return `
$dialog = New-Object System.Windows.Forms.OpenFileDialog
$dialog.Title = '${title}'
$dialog.Filter = '${filter}'
$dialog.Multiselect = $false
$dialog.CheckFileExists = $true
$dialog.CheckPathExists = $true
`;
}
