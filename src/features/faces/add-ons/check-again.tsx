import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";

/** Asks anew what is published. */
export function CheckAgain({ busy, onTap }: { busy: boolean; onTap: () => void }) {
  const lang = useLang();
  if (busy) return <ProgressRing size={18} label={lang.tx("Checking…")} />;
  return <IconButton icon="refresh" label="Check again" onClick={onTap} />;
}
