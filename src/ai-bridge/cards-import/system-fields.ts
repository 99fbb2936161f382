import { isPlainObject } from "../../../model/json.ts";

/** Only the program itself gives these their values. */
const SYSTEM_FIELDS = new Set(
  [
    ["id", "cardId", "workspaceId", "workspaceRef", "slot", "slotId", "slotIndex", "blockIndex", "linkId", "rank"],
    ["createdAt", "updatedAt", "projectColor", "projectAppearance", "taskIds", "taskRelations"],
    ["path", "localPath", "target", "command", "credentials"],
  ].flat(),
);

/** Where an answer has members that it may not have at any depth. */
export function findSystemFields(value: unknown, path = "$"): string[] {
  if (Array.isArray(value)) return value.flatMap((item, index) => findSystemFields(item, `${path}[${index}]`));
  if (!isPlainObject(value)) return [];
  return Object.entries(value).flatMap(([name, member]) => {
    const place = `${path}.${name}`;
    return [...(SYSTEM_FIELDS.has(name) ? [place] : []), ...findSystemFields(member, place)];
  });
}
