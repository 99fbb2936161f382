import assert from "node:assert/strict";
import test from "node:test";
import { isPrivateHostname, sanitizeHttpUrl } from "../../../../src/ai-bridge/context/sanitize-url.ts";

test("an address is shown without what may be private in it, or refused with the reason", () => {
  const cases = [
    [" https://Example.com ", "https://example.com/"],
    ["https://example.com:443/a%20b/", "https://example.com/a%20b/"],
    ["https://ivan:pass@пример.рф/a?b#c", "https://xn--e1afmkfd.xn--p1ai/a"],
    ["https://example.com/RESET/now", "https://example.com/"],
    ["https://example.com/0123456789abcdef", "https://example.com/"],
    ["https://example.com/a-readable-slug-of-many-words", "https://example.com/"],
    [
      "https://example.com/Краткое-описание-нового-проекта",
      `https://example.com/${encodeURI("Краткое-описание-нового-проекта")}`,
    ],
    ["https://example.com/a%2Fb", "https://example.com/"],
    ["https://example.com/100%", "https://example.com/"],
    ["https://example.com/1/2/3/4/5/6/7/8/9", "https://example.com/"],
    ["https://example.com/%E2%80%AEfdp", "https://example.com/"],
    [undefined, "url_empty"],
    ["example.com", "url_invalid"],
    [{ toString: 1 }, "url_invalid"],
    ["file:///etc/passwd", "protocol_forbidden"],
    ["https://example.com:8443", "non_standard_port"],
    ["http://router/", "private_host"],
    [`https://example.com/${"a".repeat(2048)}`, "url_too_long"],
    [`https://${"a.".repeat(250)}example.com/`, "display_url_too_long"],
  ] as const;
  for (const [address, expected] of cases) {
    const verdict = sanitizeHttpUrl(address);
    assert.equal(verdict.available ? verdict.displayUrl : verdict.reason, expected);
  }
  const { pathOmitted, credentialsOmitted, queryOmitted, fragmentOmitted } = sanitizeHttpUrl(
    "https://ivan@example.com/token?a#b",
  ) as Record<string, unknown>;
  assert.deepEqual([pathOmitted, credentialsOmitted, queryOmitted, fragmentOmitted], [true, true, true, true]);
});

test("hosts of this computer and its network are private", () => {
  const privateHosts =
    "localhost LOCALHOST router printer.local a.localhost 127.0.0.1 10.1.2.3 172.20.0.1 192.168.1.1 100.100.0.1 " +
    "169.254.1.1 0.0.0.0 999.1.1.1 [::1] [::] [fd00::1] [fe80::1]";
  const publicHosts = "example.com 172.32.0.1 100.128.0.1 8.8.8.8 [2001:db8::1] local.example.com";
  for (const host of privateHosts.split(" ")) assert.ok(isPrivateHostname(host), host);
  for (const host of publicHosts.split(" ")) assert.ok(!isPrivateHostname(host), host);
});
