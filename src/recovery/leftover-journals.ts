/** The journals of changes of the data: they stay only when a change was interrupted or its folder held open. */

import path from "node:path";
import { isPlainObject } from "../../model/json.ts";
import type { RecoveryTransactionSummary } from "../../model/recovery.ts";
import { checksumText } from "../storage/checksum.ts";
import { disk } from "../storage/disk.ts";
import { isOver, isUnprepared, JOURNAL_FILE_NAME, listTransactionFolders } from "../storage/transaction-journal.ts";
import { describeFailure, RecoveryError } from "./recovery-error.ts";
import { readStoredJson } from "./stored-json.ts";

/** The newest first. */
export function inspectTransactions(dataFolder: string): RecoveryTransactionSummary[] {
  const createdAtMs = ({ createdAt }: RecoveryTransactionSummary) => Date.parse(createdAt ?? "") || 0;
  return listTransactionFolders(dataFolder)
    .map(inspectTransaction)
    .sort((a, b) => createdAtMs(b) - createdAtMs(a));
}

/** Those that only the next start can settle: until then the data must not be replaced. */
export function findUnresolvedTransactions(dataFolder: string): RecoveryTransactionSummary[] {
  return listTransactionFolders(dataFolder)
    .filter((folder) => !isUnprepared(disk.list(folder)))
    .map(inspectTransaction)
    .filter((transaction) => !isOver(transaction));
}

/** What a refusal tells of a journal. */
export function nameTransaction({ transactionId, status, phase, type }: RecoveryTransactionSummary) {
  return { transactionId, status, phase, type };
}

function inspectTransaction(folder: string): RecoveryTransactionSummary {
  const folderName = path.basename(folder);
  const id = `transaction:${checksumText(folderName).slice(0, 20)}`;
  try {
    const { id: journalId, transactionVersion = null, type = null, phase = null, createdAt } = readJournal(folder);
    return {
      id,
      transactionId: typeof journalId === "string" ? journalId : folderName,
      status: phase === "completed" ? "completed" : "pending",
      transactionVersion,
      type,
      phase,
      createdAt: typeof createdAt === "string" ? createdAt : null,
      error: null,
    };
  } catch (error) {
    return {
      id,
      transactionId: folderName,
      status: "invalid",
      transactionVersion: null,
      type: null,
      phase: null,
      createdAt: null,
      error: describeFailure(error, "RECOVERY_TRANSACTION_JOURNAL_INVALID"),
    };
  }
}

function readJournal(folder: string) {
  const { value } = readStoredJson(path.join(folder, JOURNAL_FILE_NAME));
  if (isPlainObject(value)) return value;
  const message = "transaction.json должен содержать JSON-объект.";
  throw new RecoveryError("RECOVERY_TRANSACTION_JOURNAL_INVALID", message, null, 422);
}
