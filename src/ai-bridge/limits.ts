export const AI_BRIDGE_IMPORT_LIMITS = {
  /** Bytes of the JSON body of any AI bridge request. */
  maxRouteBodyBytes: 2304 * 1024,
} as const;
