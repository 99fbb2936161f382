import { formatDateTime } from "../ui/date-time.ts";
import { element } from "../ui/element.ts";
import { createTechnicalFacts } from "../ui/facts.ts";

/** How long a checked answer can be applied, and what tells it from others. */
export function createPreviewMetadata(preview: { expiresAt?: unknown; checksum?: unknown }): HTMLElement {
  const checksum = String(preview.checksum ?? "").trim();
  return element(
    "section",
    { title: checksum && `Контрольная сумма предварительной проверки SHA-256: ${checksum}` },
    element("h4", { class: "field-label" }, "Данные предварительной проверки"),
    createTechnicalFacts([
      ["Действует до", formatDateTime(preview.expiresAt, "не указан")],
      ["Контрольная сумма", shortChecksum(checksum)],
    ]),
  );
}

/** Beginning and end of a checksum, enough to compare two by eye. */
export function shortChecksum(value: unknown): string {
  const checksum = String(value ?? "").trim();
  return checksum.length > 18 ? `${checksum.slice(0, 10)}…${checksum.slice(-6)}` : checksum || "—";
}
