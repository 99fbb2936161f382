import { SECRET_NAMES } from "../context/hide-secrets.ts";
import { sanitizeHttpUrl, type UrlRefusalReason } from "../context/sanitize-url.ts";
import { getComparisonKey } from "./link-view.ts";

export type ProposedAddress =
  | { available: true; url: string; comparisonKey: string; normalizations: string[] }
  | { available: false; reason: UrlRefusalReason };

const SECRET_PARAMETER = new RegExp(
  String.raw`(?<=[?&#;])[^?&#;=]*(?<![A-Za-z\d_])(?:${SECRET_NAMES})=[^&#;]*[&;]?`,
  "gi",
);

/**
 * The whole address, for the user to open: nothing of it leaves the computer. Only what gives access goes, and it is said
 * what that was.
 */
export function cleanAddress(rawValue: unknown): ProposedAddress {
  const short = sanitizeHttpUrl(rawValue);
  if (!short.available) return short;
  const url = new URL(String(rawValue).trim());
  const { search, hash } = url;
  Object.assign(url, { username: "", password: "", search: dropSecrets(search), hash: dropSecrets(hash) });
  const kinds: [kind: string, isRemoved: boolean][] = [
    ["credentials_removed", short.credentialsOmitted],
    ["query_removed", url.search !== search],
    ["fragment_removed", url.hash !== hash],
  ];
  const normalizations = kinds.filter(([, isRemoved]) => isRemoved).map(([kind]) => kind);
  return { available: true, url: url.href, comparisonKey: getComparisonKey(short), normalizations };
}

function dropSecrets(parameters: string): string {
  const rest = parameters.replace(SECRET_PARAMETER, "");
  return rest === parameters ? rest : rest.replace(/[?&;#]+$/, "");
}
