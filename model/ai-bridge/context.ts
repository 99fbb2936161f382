/** What the page asks for the Safe Context with, and what it gets. */

/** What was cleaned, cut or left out of the user's data, and where. */
export interface ContextWarning {
  code: string;
  field: string;
  message: string;
}
