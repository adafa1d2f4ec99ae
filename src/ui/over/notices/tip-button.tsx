import type { ButtonHTMLAttributes, Ref } from "react";
import { useLang } from "../../language/lang-scope.tsx";

export interface TipButtonProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, "title"> {
  /** What it does: read out, and shown when the pointer rests on it. */
  label: string;
  ref?: Ref<HTMLButtonElement>;
}

/** A button without words. */
export function TipButton({ label, ...rest }: TipButtonProps) {
  const said = useLang().tx(label);
  return <button type="button" aria-label={said} data-tip={said} {...rest} />;
}
