import assert from "node:assert/strict";
import { test } from "node:test";
import { getCommandAppBadgeText, getFileExtensionBadgeText } from "../../../public/dashboard/links/link-display.ts";
import { generateLinkLabel, getLinkSecondaryText, LINK_TYPES } from "../../../public/dashboard/links/link-types.ts";

test("a label is proposed from an address or a path", () => {
  const cases = [
    ["url", "https://www.my-site.ru:8080/a", "My Site (my-site.ru)"],
    ["url", "192.168.0.1", "192 (192.168.0.1)"],
    ["url", "localhost:3000", "Localhost (localhost)"],
    ["url", "http://", ""],
    ["folder", '"C:\\Work\\my_project-files v1.2\\"', "My Project Files V1.2"],
    ["file", "/home/me/отчёт_3D.final.pdf", "Отчёт 3D.final"],
    ["file", "C:\\.bashrc", ""],
    ["command", "code C:\\Projects", "Projects"],
    ["ftp", "x", ""],
  ] as const;
  for (const [type, value, label] of cases) assert.equal(generateLinkLabel(type, value), label);
});

test("a link says in short where it leads", () => {
  const cases = [
    ["url", "https://www.example.ru/a", "example.ru"],
    ["url", "example.ru:8080/a", "example.ru:8080/a"],
    ["folder", "C:\\Users\\me\\Projects\\Site", "C:\\...\\Projects\\Site"],
    ["folder", "C:\\Users\\me", "C:\\Users\\me"],
    ["folder", "/home/me/projects/site", "/home/me/projects/site"],
    ["file", "C:\\Docs\\smeta.xlsx", "smeta.xlsx"],
    ["command", "C:\\Apps\\tool.exe --flag", "tool.exe --flag"],
    ["command", "notepad", "Приложение: notepad"],
    ["command", '"C:\\a b\\x.exe"', "x.exe"],
    ["command", " ", ""],
  ] as const;
  for (const [type, value, text] of cases) assert.equal(getLinkSecondaryText({ type, value }), text);
});

test("a badge names the kind of file", () => {
  const files = ["notes.txt", "archive.tar.gz", "data.sqlite3", "README", ".env", "a.дока"].map(
    getFileExtensionBadgeText,
  );
  assert.deepEqual(files, ["TXT", "GZ", "SQLIT", "FILE", "ENV", "FILE"]);
  const commands = ['"C:\\a b\\x.exe" notes.txt', "C:\\x.lnk", "notepad"].map(getCommandAppBadgeText);
  assert.deepEqual(commands, ["EXE", "LNK", "APP"]);
});

test("only what can be a site's address becomes one", () => {
  const cases = [
    ["www.My-Site.ru", "https://www.my-site.ru/"],
    ["localhost:3000/a", "https://localhost:3000/a"],
    ["http://nas/photos", "http://nas/photos"],
    ["nas:5000", "https://nas:5000/"],
    ["intranet", "https://intranet/"],
    ["C:\\Users\\Иван\\Мои документы", ""],
    ['"D:\\site.ru"', ""],
    ["\\\\server.local\\share", ""],
    ["/home/ivan.old/site", ""],
    ["mailto:ivan@example.ru", ""],
    ["ftp://example.ru", ""],
    ["ivan@example.ru", ""],
    ["D:/site", ""],
  ] as const;
  for (const [typed, stored] of cases) assert.equal(LINK_TYPES.url.read(typed), stored, typed);
  // The interpreter needs the quotes of a command.
  assert.deepEqual([LINK_TYPES.command.read(' "/a b/c" '), LINK_TYPES.command.read('""')], ['"/a b/c"', ""]);
});
