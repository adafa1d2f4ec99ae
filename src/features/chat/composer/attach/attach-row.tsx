import { GradientIcon } from "#ui/elements/gradient.tsx";
import type { IconName } from "#ui/elements/icon.tsx";
import { TipButton } from "#ui/over/tip-button.tsx";
import styles from "./attach-row.module.css";
import { type Road, useAttach } from "./use-attach.ts";

const entries: readonly { label: string; icon: IconName; road: Road }[] = [
  { label: "Camera", icon: "photoCamera", road: (roads, gates) => roads.attachCamera(gates) },
  { label: "Media", icon: "photoLibrary", road: (roads, gates) => roads.attach(gates) },
  { label: "Docs", icon: "description", road: (roads, gates) => roads.attachFile(gates) },
];

/** Below the field: all that can be sent besides words. */
export function AttachRow() {
  const attach = useAttach();
  return (
    <div className={styles.row}>
      {entries.map(({ icon, label, road }) => (
        <TipButton
          key={label}
          label={label}
          className={styles.entry}
          data-testid={`attach-${label}`}
          onClick={() => attach(road)}
        >
          <GradientIcon name={icon} />
        </TipButton>
      ))}
    </div>
  );
}
