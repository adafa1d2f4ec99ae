import type { TipButtonProps } from "../../over/notices/tip-button.tsx";
import { IconButton } from "./icon-button.tsx";

/** The way back from a page, at the start of its bar. */
export function BackButton({ label = "Back", ...rest }: Partial<Omit<TipButtonProps, "children">>) {
  // One goes back several pages by as many clicks.
  return <IconButton icon="arrowBack" size={24} label={label} data-quick {...rest} />;
}
