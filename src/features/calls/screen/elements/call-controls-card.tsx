import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { useMedia } from "#ui/use-media.ts";
import { CallControlButton, type CallControlSpec } from "./call-control-button.tsx";
import styles from "./call-controls-card.module.css";

interface CallControlsCardProps {
  /** A control that is missing leaves its cell empty. */
  rows: readonly (readonly (CallControlSpec | undefined)[])[];
  collapsed: boolean;
  onToggle: (collapsed: boolean) => void;
}

/** How much larger than usual people read. */
function textScale(): number {
  return Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / 16;
}

/** The controls of a call: in one row where the window is wide enough, and out of the way when the user wants that. */
export function CallControlsCard({ rows, collapsed, onToggle }: CallControlsCardProps) {
  const lang = useLang();
  const present = rows.flat().filter((control) => control !== undefined);
  const oneRowWidth = Math.ceil(present.length * 84 * textScale()) + 46;
  const isOneRow = useMedia(`(width >= ${oneRowWidth}px)`) && present.length > 0;
  const shown = isOneRow ? [present] : rows.filter((row) => row.some(Boolean));
  return (
    <div className={styles.place} style={isOneRow && !collapsed ? { width: oneRowWidth } : undefined}>
      {!collapsed && (
        <fieldset className={styles.card} aria-label={lang.tx("Call controls")}>
          {shown.map((row) => (
            <div
              key={row.find(Boolean)?.testId}
              className={styles.row}
              data-testid={isOneRow ? "call-controls-one-row" : undefined}
            >
              {row.map((control, cell) =>
                // biome-ignore lint/suspicious/noArrayIndexKey: an empty cell is nothing but its place
                control ? <CallControlButton key={control.testId} {...control} /> : <span key={cell} />,
              )}
            </div>
          ))}
        </fieldset>
      )}
      {/* One button for both ways, so that the cursor stays on it. */}
      <TipButton
        label={collapsed ? "Show the controls" : "Hide the controls"}
        className={collapsed ? styles.expand : styles.collapse}
        onClick={() => onToggle(!collapsed)}
      >
        <Icon name={collapsed ? "gridView" : "expandMore"} size={collapsed ? 24 : 22} />
      </TipButton>
    </div>
  );
}
