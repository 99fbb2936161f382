import { getUrlObject, stripOuterQuotes } from "../../../model/link-text.ts";
import { getLastPathPart, removeFileExtension } from "./link-paths.ts";

/** A name for a link, made from its value; empty when none can be made. */
export function generateLinkLabel(type: string, value: string): string {
  const text = stripOuterQuotes(value).trim();
  if (type === "url") return getGeneratedLabelFromUrl(text);
  return ["folder", "file", "command"].includes(type) ? getGeneratedLabelFromLocalPath(type, text) : "";
}

/** "My Site (my-site.ru)" */
function getGeneratedLabelFromUrl(value: string): string {
  const host = getUrlObject(value)?.hostname.replace(/^www\./, "") ?? "";
  const name = prettifyGeneratedName(host.split(".")[0] ?? "");
  return name ? `${name} (${host})` : host;
}

function getGeneratedLabelFromLocalPath(type: string, value: string): string {
  const name = getLastPathPart(value);
  return prettifyGeneratedName(type === "folder" ? name : removeFileExtension(name));
}

/** "my_project-files" as "My Project Files" */
function prettifyGeneratedName(name: string): string {
  const words = name.trim().replace(/[_-]+/g, " ").replace(/\s+/g, " ");
  return words.replace(/(?:^| )\S/gu, (start) => start.toUpperCase());
}
