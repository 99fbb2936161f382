import { AI_BRIDGE_ALLOWED_URL_PROTOCOLS } from "../../../model/ai-bridge/vocabulary.ts";
import { isPrivateHostname } from "../context/sanitize-url.ts";

/**
 * The address in its canonical form, or why an imported task may not carry it. Nothing is cut off to make it fit: what
 * an assistant puts into a query can send the user's data away.
 */
export function validateAndNormalizeUrl(text: string): { url: string } | { fault: [code: string, message: string] } {
  if (!URL.canParse(text.trim())) return refuse("INVALID", "URL имеет недопустимый формат.");
  const url = new URL(text.trim());
  if (!AI_BRIDGE_ALLOWED_URL_PROTOCOLS.some((protocol) => protocol === url.protocol)) {
    return refuse("PROTOCOL_FORBIDDEN", "Разрешены только HTTP и HTTPS URL.");
  }
  if (url.username || url.password) return refuse("CREDENTIALS_FORBIDDEN", "URL не должен содержать credentials.");
  if (url.search) return refuse("QUERY_FORBIDDEN", "URL не должен содержать query.");
  if (url.hash) return refuse("FRAGMENT_FORBIDDEN", "URL не должен содержать fragment.");
  if (isPrivateHostname(url.hostname) || /(?:^|\.)internal\.?$/.test(url.hostname)) {
    return refuse("PRIVATE_HOST_FORBIDDEN", "Local или private host запрещён.");
  }
  return { url: url.href };
}

function refuse(code: string, message: string): { fault: [code: string, message: string] } {
  return { fault: [`URL_${code}`, message] };
}
