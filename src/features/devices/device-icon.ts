import type { IconName } from "#ui/elements/icons/icon.tsx";

/** By what a device calls itself, such as "Linux PC". */
export function deviceIcon(label = ""): IconName {
  return /mac|pc|windows/i.test(label) ? "computer" : "smartphone";
}
