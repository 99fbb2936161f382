import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";

/** Something to know about an import, folded away behind its title. */
export function createHelp(title: string, text: string, tourId?: string): HTMLDetailsElement {
  const help = createDisclosure(title, element("p", { class: "field-hint" }, text));
  if (tourId) help.dataset.onboardingId = tourId;
  return help;
}
