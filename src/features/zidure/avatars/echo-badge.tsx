/*
 * Draws the medal of a standing in a colour from a fixed table, or nothing without a kind. With
 * `labelled` the name stands beside the icon on a tinted ground; otherwise it goes into the tip
 * and the label of the icon.
 */
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./faces.module.css";

const kinds: ReadonlyMap<string, { label: string; colour: string }> = new Map([
  ["platinum", { label: "Platinum", colour: "#7fd3e6" }],
  ["gold", { label: "Gold", colour: "#d4af37" }],
  ["silver", { label: "Silver", colour: "#a8aab0" }],
  ["bronze", { label: "Bronze", colour: "#c0783a" }],
]);

interface EchoBadgeProps {
  kind: string | undefined;
  size: number;
  /** With its name. */
  labelled?: boolean;
}

/** How somebody stands in one echo. */
export function EchoBadge({ kind, size, labelled = false }: EchoBadgeProps) {
  const lang = useLang();
  if (!kind) return null;
  // A kind that isn't in the table is still drawn: its own code becomes the label, in the colour
  // of bronze.
  const { label, colour } = kinds.get(kind) ?? { label: kind, colour: "#c0783a" };
  const tip = lang.tx(`${label} in this Varo`);
  // Is false without `labelled`, and spreading false into the style adds nothing.
  const ground = labelled && {
    background: `color-mix(in srgb, ${colour} 14%, transparent)`,
    borderColor: `color-mix(in srgb, ${colour} 50%, transparent)`,
  };
  return (
    <span
      className={styles.badge}
      style={{ color: colour, fontSize: size * 0.8, ...ground }}
      data-labelled={labelled}
      data-tip={labelled ? undefined : tip}
    >
      <Icon
        name={kind === "platinum" ? "workspacePremium" : "militaryTech"}
        size={size}
        label={labelled ? undefined : tip}
      />
      {labelled && <Text>{label}</Text>}
    </span>
  );
}
