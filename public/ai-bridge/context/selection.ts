import {
  CONTEXT_OPTION_DEFAULTS,
  type ContextCatalogLists,
  type ContextOptions,
  type ContextSelection,
  SELECTION_LIMITS,
  type SelectionList,
} from "../../../model/ai-bridge/context.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { type CatalogItem, GROUPS, type Group } from "./groups.ts";

const LISTS = Object.keys(SELECTION_LIMITS) as SelectionList[];

export type Selection = ReturnType<typeof createSelection>;

/**
 * What the user has chosen to tell an assistant. In the domain of the cards the choices hang together: a link needs its
 * card, a card its workspace, and a task a card that it belongs to.
 */
export function createSelection(domain: AiBridgeDomain) {
  const groups = GROUPS[domain];
  const isForCards = domain === "cards";
  const options: ContextOptions = { ...CONTEXT_OPTION_DEFAULTS[domain] };
  const chosen = Object.fromEntries(LISTS.map((list) => [list, new Set<string>()])) as Record<
    SelectionList,
    Set<string>
  >;
  let catalog: ContextCatalogLists | null = null;
  let includeRelatedProjects = false;

  /** What there is to choose from, as things stand. */
  function listItems({ key }: Group): CatalogItem[] {
    if (!catalog) return [];
    if (isForCards && key === "cards") {
      return catalog.cards.filter(({ workspaceId }) => chosen.workspaceIds.has(workspaceId));
    }
    if (isForCards && key === "cardLinks") return catalog.cardLinks.filter(({ cardId }) => chosen.cardIds.has(cardId));
    if (isForCards && key === "tasks") {
      return catalog.tasks.filter(({ projectIds }) => projectIds?.some((id) => chosen.cardIds.has(id)));
    }
    return catalog[key];
  }

  function canTick({ key }: Group, item: CatalogItem): boolean {
    if ("available" in item && !item.available) return false;
    if (!isForCards) return true;
    if ("localReference" in item && item.localReference) return options.includeLocalReferenceMetadata;
    return key !== "tasks" || options.includeProjectRelationSummary;
  }

  /** Takes back what is no longer offered. The groups stand in the order in which one depends on another. */
  function prune(): void {
    for (const group of groups) {
      const offered = new Set(listItems(group).flatMap((item) => (canTick(group, item) ? [item.selectorId] : [])));
      for (const id of chosen[group.list]) if (!offered.has(id)) chosen[group.list].delete(id);
    }
  }

  function reset(): void {
    for (const list of LISTS) chosen[list].clear();
    includeRelatedProjects = false;
  }

  return {
    groups,
    listItems,
    canTick,
    reset,
    getOption: (name: keyof ContextOptions) => options[name],
    isTicked: ({ list }: Group, { selectorId }: CatalogItem) => chosen[list].has(selectorId),
    countIn: ({ list }: Group) => chosen[list].size,
    count: () => groups.reduce((count, { list }) => count + chosen[list].size, 0),
    includesRelatedProjects: () => includeRelatedProjects,

    /** Keeps what was chosen, as far as the server still has it. */
    useCatalog(lists: ContextCatalogLists): void {
      const isFirst = catalog === null;
      catalog = lists;
      if (!isFirst) {
        prune();
      } else if (isForCards) {
        for (const { selectorId, current } of lists.workspaces) if (current) chosen.workspaceIds.add(selectorId);
      }
    },

    tick({ list }: Group, item: CatalogItem, isTicked: boolean): void {
      if (!isTicked) {
        chosen[list].delete(item.selectorId);
        prune();
        return;
      }
      chosen[list].add(item.selectorId);
      if (isForCards && "cardId" in item) chosen.cardIds.add(item.cardId);
      if (isForCards && "workspaceId" in item) chosen.workspaceIds.add(item.workspaceId);
    },

    tickAll(group: Group): void {
      for (const item of listItems(group)) if (canTick(group, item)) chosen[group.list].add(item.selectorId);
    },

    clear({ list }: Group): void {
      chosen[list].clear();
      prune();
    },

    addTasks(taskIds: string[]): void {
      for (const id of taskIds) chosen.taskIds.add(id);
    },

    includeRelatedProjects(isIncluded: boolean): void {
      includeRelatedProjects = isIncluded;
    },

    setOption(name: keyof ContextOptions, isOn: boolean): void {
      options[name] = isOn;
      prune();
    },

    /** As a request carries them. */
    toPayload(): { selection: ContextSelection; options: ContextOptions } {
      const lists = Object.fromEntries(LISTS.map((list) => [list, [...chosen[list]].sort()]));
      return {
        selection: { ...(lists as Record<SelectionList, string[]>), includeRelatedProjects },
        options: { ...options },
      };
    },
  };
}
