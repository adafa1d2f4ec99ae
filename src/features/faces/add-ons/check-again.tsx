import iconButton from "#ui/elements/buttons/icon-button.module.css";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";

/** Asks anew what is published. It stays a button meanwhile, or the keyboard's cursor would be lost. */
export function CheckAgain({ busy, onTap }: { busy: boolean; onTap: () => void }) {
  return (
    <TipButton
      className={iconButton.button}
      label={busy ? "Checking…" : "Check again"}
      aria-disabled={busy}
      onClick={() => busy || onTap()}
    >
      {busy ? <ProgressRing size={18} /> : <Icon name="refresh" size={20} />}
    </TipButton>
  );
}
