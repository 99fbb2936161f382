import { CodedError } from "../../model/coded-error.ts";

export class TaskStoreError extends CodedError {}
