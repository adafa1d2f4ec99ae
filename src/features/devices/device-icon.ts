import type { IconName } from "#ui/elements/icons/icon.tsx";

/** The icon of a device, by what it calls itself, such as "Linux PC". */
export function deviceIcon(label = ""): IconName {
  return /mac|pc|windows/i.test(label) ? "computer" : "smartphone";
}
