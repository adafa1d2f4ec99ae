/*
 * Draws the badge of a verified profile, either as a plain labelled image or, when tappable, as a
 * button that opens a sheet about it. The kind runs through everything: it picks the label, the
 * icon, the title of the sheet and the sentence in it. The sheet shows the badge again, this time
 * without making it tappable, so a badge in the explanation can't open a second explanation.
 */
import type { CSSProperties } from "react";
import type { VerifiedKind } from "#records/zidure/verified-marks.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./verified.module.css";

const labels: Readonly<Record<VerifiedKind, string>> = {
  person: "Verified",
  business: "Verified business",
};

interface VerifiedBadgeProps {
  kind: VerifiedKind;
  size: number;
  /** Sets it apart from a picture that it lies on. */
  ring?: boolean;
  /** A tap explains it. */
  tappable?: boolean;
}

/** The mark of a profile whose owner has shown who they are. */
export function VerifiedBadge({ kind, size, ring = false, tappable = false }: VerifiedBadgeProps) {
  const here = usePlace();
  const label = useLang().tx(labels[kind]);
  // Without a ring the outline is 0. With one, size 28 gets 2px and size 15 gets 1.5px, as the
  // step lies at 16.
  const outline = ring ? (size >= 16 ? 2 : 1.5) : 0;
  const look = {
    className: styles.badge,
    style: { "--size": `${size}px`, "--outline": `${outline}px` } as CSSProperties,
    "data-kind": kind,
    "data-testid": `verified-${kind}`,
  };
  // A ring leaves less room inside, so the icon shrinks further: size 16 gives 8.96 with a ring
  // and 10.88 without.
  const icon = <Icon name={kind === "business" ? "work" : "check"} size={size * (ring ? 0.56 : 0.68)} />;
  // The plain form has to stay free of a button, since VerifyForm puts badges inside its own
  // buttons, and HTML allows no button within another.
  if (!tappable)
    return (
      <span role="img" aria-label={label} {...look}>
        {icon}
      </span>
    );
  return (
    <button type="button" aria-label={label} {...look} onClick={() => showVerifiedSheet(here, kind)}>
      {icon}
    </button>
  );
}

/** Says what a badge stands for. */
async function showVerifiedSheet(here: Place, kind: VerifiedKind): Promise<void> {
  await showVelmuraSheet(here, Explanation, { kind }, { title: labels[kind] });
}

function Explanation({ kind }: { kind: VerifiedKind }) {
  return (
    <div className={styles.sheet}>
      <div className={styles.line} data-testid="verified-what">
        <VerifiedBadge kind={kind} size={28} />
        <Text>
          {kind === "business"
            ? "Velmura checked that this profile is run by the business it names."
            : "Velmura checked that this profile is run by the person it names."}
        </Text>
      </div>
      <Text as="p" className={styles.muted}>
        Only Velmura's staff give this badge, after the profile put a code from Velmura on its own public
        page. It says nothing about anyone's messenger account.
      </Text>
    </div>
  );
}
