/** Which tours the user has seen. */

import { cloneJson, isPlainObject } from "../../model/json.ts";
import { createLastingStore, type KeyValueStore } from "../ui/lasting-store.ts";
import { isTourVersion, toText } from "./registry.ts";

export const STORAGE_KEY = "tamselQuillet.onboarding.v2";
/** Where earlier releases noted that the dashboard's tour was seen. */
export const LEGACY_DASHBOARD_KEY = "tamselQuillet.onboarding.v1.completed";
export const COOKIE_PREFIX = "tamselQuilletOnboarding.";
const SCHEMA_VERSION = 1;
const ALLOWED_STATUSES = ["completed", "skipped"] as const;

export type TourStatus = (typeof ALLOWED_STATUSES)[number];

export interface TourProgressEntry {
  version: number;
  status: TourStatus;
  viewedAt?: string;
}

export interface TourProgress {
  schemaVersion: typeof SCHEMA_VERSION;
  /** By the screen of the tour. */
  tours: Record<string, TourProgressEntry>;
}

interface StorageOptions {
  storage?: KeyValueStore | null;
  now?: () => string;
}

export class OnboardingStorage {
  readonly #storage: KeyValueStore | null;
  readonly #now: () => string;
  /** What was read or written last: this page remembers it also where the browser doesn't. */
  #known = createEmptyState();

  constructor({ storage = null, now = () => new Date().toISOString() }: StorageOptions = {}) {
    this.#storage = storage;
    this.#now = now;
    this.migrateLegacyDashboard();
  }

  read(): TourProgress {
    try {
      const text = this.#storage?.getItem(STORAGE_KEY);
      if (text) this.#known = normalizeState(JSON.parse(text));
    } catch {
      // Damaged or out of reach: what was known last still holds.
    }
    return cloneJson(this.#known);
  }

  getSnapshot(): TourProgress {
    return this.read();
  }

  write(progress: TourProgress): TourProgress {
    this.#known = normalizeState(progress);
    try {
      this.#storage?.setItem(STORAGE_KEY, JSON.stringify(this.#known));
    } catch {
      // This page remembers it by itself.
    }
    return cloneJson(this.#known);
  }

  getTourState(screenId: string): TourProgressEntry | null {
    return findEntry(this.read(), toText(screenId));
  }

  /** A tour shows itself once in each version, however it ended. */
  shouldAutoStart(screenId: string, version: number): boolean {
    const isSeenIn = (progress: TourProgress) => findEntry(progress, toText(screenId))?.version === version;
    // Asked after every redraw of a screen, which must not wait for the browser to find its cookies.
    return isTourVersion(version) && !isSeenIn(this.#known) && !isSeenIn(this.read());
  }

  setStatus(screenId: string, version: number, status: TourStatus): TourProgressEntry {
    const id = toText(screenId);
    if (!id || !isTourVersion(version) || !ALLOWED_STATUSES.includes(status)) {
      throw new Error("Invalid onboarding state update.");
    }
    const entry = { version, status, viewedAt: this.#now() };
    const progress = this.read();
    progress.tours[id] = entry;
    this.write(progress);
    return { ...entry };
  }

  /** Forgets one tour; false when there was nothing to forget. */
  reset(screenId: string): boolean {
    const id = toText(screenId);
    const progress = this.read();
    if (!findEntry(progress, id)) return false;
    delete progress.tours[id];
    this.write(progress);
    if (id === "dashboard") this.#removeLegacyFlag();
    return true;
  }

  resetAll(): true {
    this.write(createEmptyState());
    this.#removeLegacyFlag();
    return true;
  }

  /** Takes over what an earlier release has noted, once. */
  migrateLegacyDashboard(): boolean {
    try {
      const isSeen = this.#storage?.getItem(LEGACY_DASHBOARD_KEY) === "true";
      const isNew = !this.getTourState("dashboard") && isSeen;
      if (isNew) this.setStatus("dashboard", 1, "completed");
      this.#storage?.removeItem(LEGACY_DASHBOARD_KEY);
      return isNew;
    } catch {
      return false;
    }
  }

  #removeLegacyFlag(): void {
    try {
      this.#storage?.removeItem(LEGACY_DASHBOARD_KEY);
    } catch {
      // It only ever counts where no entry stands.
    }
  }
}

export function createEmptyState(): TourProgress {
  return { schemaVersion: SCHEMA_VERSION, tours: {} };
}

/** What is left of a stored document when all that can't be understood is dropped. */
export function normalizeState(value: unknown): TourProgress {
  const stored = isPlainObject(value) && isPlainObject(value.tours) ? Object.entries(value.tours) : [];
  const entries = stored.flatMap(([key, entry]) => {
    const normalized = normalizeEntry(entry);
    return key.trim() && normalized ? [[key.trim(), normalized] as const] : [];
  });
  return { schemaVersion: SCHEMA_VERSION, tours: Object.fromEntries(entries) };
}

function normalizeEntry(entry: unknown): TourProgressEntry | null {
  if (!isPlainObject(entry)) return null;
  const version = Number(entry.version);
  const status = ALLOWED_STATUSES.find((known) => known === entry.status);
  if (!isTourVersion(version) || !status) return null;
  const { viewedAt } = entry;
  return typeof viewedAt === "string" && viewedAt.trim() ? { version, status, viewedAt } : { version, status };
}

function findEntry({ tours }: TourProgress, screenId: string): TourProgressEntry | null {
  return Object.hasOwn(tours, screenId) ? (tours[screenId] ?? null) : null;
}

/** The store that a page's progress lasts in. */
export function createPersistentBrowserStorage(page: Pick<Window, "localStorage" | "document">): KeyValueStore {
  return createLastingStore(page, COOKIE_PREFIX);
}
