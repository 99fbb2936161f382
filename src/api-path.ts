/** Whether the router can take an address for one of the API's. It doesn't mind the case of letters, so neither may the guards. */
export function isApiPath(path: string): boolean {
  return path.toLowerCase().startsWith("/api/");
}
