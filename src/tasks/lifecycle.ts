import type { DashboardConfig } from "../../model/dashboard.ts";
import type {
  AffectedTaskEntry,
  DisappearingProjectEntry,
  LifecycleApplyResult,
  LifecycleOperation,
  LifecyclePreview,
  ProjectCatalogEntry,
  ReplacementProjectEntry,
} from "../../model/tasks/api.ts";
import { collectCatalogDelta } from "../../model/tasks/selectors.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { recoveryGate as processGate, type RecoveryGate } from "../gate/gate.ts";
import { serializeJson } from "../storage/atomic-json.ts";
import { checksumText } from "../storage/checksum.ts";
import type { Clock } from "./input.ts";
import { buildNextConfig } from "./lifecycle-config.ts";
import { readApplyRequest, readPreviewRequest, refuse } from "./lifecycle-input.ts";
import { applyLifecycleResolutions, normalizeResolutions } from "./lifecycle-resolutions.ts";
import { getProjectColor } from "./project-links.ts";
import { collectAffectedTasks } from "./project-resolutions.ts";
import { buildPublicState } from "./public-state.ts";
import { mutateConfigAndTasks, readTasksContext, type TasksStore } from "./store.ts";

const REASON = "project_lifecycle_apply";

export interface ProjectLifecycleOptions {
  store?: Pick<TasksStore, "mutateConfigAndTasks" | "readTasksContext">;
  /** The process's own gate, unless another store is given: that one is asked about nothing. */
  recoveryGate?: Pick<RecoveryGate, "assertNormalMutationAllowed">;
  now?: Clock;
}

/** Everything that an operation means for projects and tasks. */
export interface WorkingPreview {
  operation: LifecycleOperation;
  nextConfig: DashboardConfig;
  disappearing: DisappearingProjectEntry[];
  appearing: ProjectCatalogEntry[];
  affectedTasks: AffectedTaskEntry[];
  replacementProjects: ReplacementProjectEntry[];
  expectedRevision: number;
  expectedConfigChecksum: string;
  previewToken: string;
  requiresResolution: boolean;
}

/**
 * The changes that may take projects out of the dashboard while tasks name them: first seen, then applied to exactly
 * the data that were seen.
 */
export function createProjectLifecycleService(options: ProjectLifecycleOptions = {}) {
  const { store = { mutateConfigAndTasks, readTasksContext }, now = () => new Date() } = options;
  const recoveryGate = options.recoveryGate ?? (options.store ? null : processGate);

  return {
    preview(body: unknown): LifecyclePreview {
      const operation = readPreviewRequest(body);
      const { config, state, configChecksum } = store.readTasksContext();
      const { nextConfig, disappearing, appearing, ...preview } = buildLifecyclePreview(
        config,
        state,
        configChecksum,
        operation,
      );
      return { ...preview, projectChanges: { disappearing, appearing } };
    },

    async apply(body: unknown): Promise<LifecycleApplyResult> {
      recoveryGate?.assertNormalMutationAllowed(REASON);
      const {
        operation,
        resolutions: raw,
        expectedRevision,
        expectedConfigChecksum,
        previewToken,
      } = readApplyRequest(body);
      const lifecycle = {} as LifecycleApplyResult["lifecycle"];
      const result = await store.mutateConfigAndTasks({
        expectedRevision,
        expectedConfigChecksum,
        transactionType: "project_lifecycle",
        reason: REASON,
        metadata: { operation, previewToken },
        mutate(_configDraft, state, { currentConfig, currentState, configChecksum }) {
          const preview = buildLifecyclePreview(currentConfig, currentState, configChecksum, operation);
          assertSamePreview(previewToken, preview.previewToken);
          const resolutions = normalizeResolutions(raw, preview);
          const updatedTaskIds = applyLifecycleResolutions(state, preview, resolutions, timestampOf(now));
          Object.assign(lifecycle, {
            disappearedProjectIds: preview.disappearing.map(({ id }) => id),
            appearedProjectIds: preview.appearing.map(({ id }) => id),
            affectedTaskIds: preview.affectedTasks.map(({ id }) => id),
            updatedTaskIds,
            resolutions,
          });
          return { config: preview.nextConfig, state };
        },
      });
      return {
        revision: result.revision,
        configChecksum: result.configChecksum,
        config: result.config,
        state: buildPublicState(result.state, result.config),
        lifecycle,
        snapshotId: result.snapshot.manifest.id,
        transactionId: result.transactionId,
      };
    },
  };
}

export type ProjectLifecycleService = ReturnType<typeof createProjectLifecycleService>;

export const defaultProjectLifecycleService = createProjectLifecycleService();

function buildLifecyclePreview(
  config: DashboardConfig,
  state: TaskState,
  configChecksum: string,
  operation: LifecycleOperation,
): WorkingPreview {
  const nextConfig = buildNextConfig(config, operation);
  const { nextCatalog, disappearing: leaving, appearing } = collectCatalogDelta(config, nextConfig);
  const { affectedTasks, relatedTaskIdsByProject } = collectAffectedTasks(state, leaving);
  const disappearing = leaving.map((project) => {
    const relatedTaskIds = relatedTaskIdsByProject.get(project.id) ?? [];
    return { ...project, relatedTaskCount: relatedTaskIds.length, relatedTaskIds };
  });
  return {
    operation,
    nextConfig,
    disappearing,
    appearing,
    affectedTasks,
    replacementProjects: [...nextCatalog.values()].map((project) => ({
      ...project,
      color: getProjectColor(state, project.id),
    })),
    expectedRevision: state.revision,
    expectedConfigChecksum: configChecksum,
    previewToken: createPreviewToken({
      version: 2,
      operation,
      expectedRevision: state.revision,
      expectedConfigChecksum: configChecksum,
      expectedTasksChecksum: checksumText(serializeJson(state)),
      disappearingProjectIds: disappearing.map(({ id }) => id),
      appearingProjectIds: appearing.map(({ id }) => id),
    }),
    requiresResolution: disappearing.length > 0,
  };
}

/** Ties an apply to the data that its preview was made from. It is no secret: whoever has the data can compute it. */
function createPreviewToken(payload: object): string {
  return checksumText(serializeJson(payload));
}

function assertSamePreview(expectedPreviewToken: string, actualPreviewToken: string): void {
  if (actualPreviewToken === expectedPreviewToken) return;
  const message = "Project lifecycle preview устарел. Выполните preview повторно.";
  refuse("PROJECT_LIFECYCLE_PREVIEW_STALE", message, { expectedPreviewToken, actualPreviewToken }, 409);
}

function timestampOf(now: Clock): string {
  const moment = new Date(now());
  if (!Number.isNaN(moment.getTime())) return moment.toISOString();
  return refuse("PROJECT_LIFECYCLE_CLOCK_INVALID", "Backend clock returned an invalid timestamp.", null, 500);
}
