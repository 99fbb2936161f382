import path from "node:path";

/** What a script of npm finds beside its user's own variables, of which those for npm are in capitals. */
const SET_BY_NPM = /^(?:npm_.*|INIT_CWD|NODE)$/;
/** With these, the tools of this project would stand before the user's own. */
const FOLDER_OF_NPM = /[\\/](?:node_modules[\\/]\.bin|node-gyp-bin)$/;

/**
 * The environment for the programs that the user opens: as in a terminal of their own, whatever started this one.
 * PowerShell 7 names its modules in `PSModulePath`, and Windows PowerShell then doesn't find its own.
 */
export function getUserEnvironment(environment: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const variables = Object.entries(environment).filter(([name]) => !/^psmodulepath$/i.test(name));
  if (environment.npm_lifecycle_event === undefined) return Object.fromEntries(variables);
  return Object.fromEntries(
    variables
      .filter(([name]) => !SET_BY_NPM.test(name))
      .map(([name, value]) => [name, /^path$/i.test(name) ? withoutNpmFolders(value) : value]),
  );
}

function withoutNpmFolders(searchPath = ""): string {
  const folders = searchPath.split(path.delimiter);
  return folders.filter((folder) => !FOLDER_OF_NPM.test(folder)).join(path.delimiter);
}
