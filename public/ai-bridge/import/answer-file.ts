/** The text of a chosen file, or what is wrong with it. */
export async function readAnswerFile(file: File, maxBytes: number): Promise<{ text: string } | { problem: string }> {
  if (file.size > maxBytes) return { problem: `Файл превышает лимит ${describeSize(maxBytes)}.` };
  // In another encoding its letters would be lost, and the rest still pass as an answer.
  const decoder = new TextDecoder("utf-8", { fatal: true });
  try {
    return { text: decoder.decode(await file.arrayBuffer()) };
  } catch {
    return { problem: "Не удалось прочитать локальный JSON-файл." };
  }
}

function describeSize(bytes: number): string {
  const kib = bytes / 1024;
  return kib < 1024 ? `${kib} KiB` : `${kib / 1024} MiB`;
}
