import { useRef } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { PlaceScope, usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4Hairline } from "../../elements/forms/rules.tsx";
import { areaOf, publicTabs } from "../../front/zidure-front.ts";
import styles from "./own.module.css";
import { deleteRow, type ProfileMenuRow, v4ProfileMenu } from "./profile-menu.ts";

const area = areaOf(publicTabs.profile);

/** The menu of the user's profile where there is room for it beside the tab. */
export function V4ProfileCard() {
  return (
    <PlaceScope area={area}>
      <Card />
    </PlaceScope>
  );
}

function Card() {
  const here = usePlace();
  const values = useApp((app) =>
    v4ProfileMenu(app)
      .map(({ value }) => value)
      .join(),
  );
  const rows = v4ProfileMenu(here.app).filter(({ value }) => values.split(",").includes(value));

  const underWay = useRef(new Set<string>()).current;

  /** Opens the page of a row. It takes the place of those that cover the profile. */
  async function open(row: ProfileMenuRow): Promise<void> {
    const { pages } = here.app;
    // Of two quick taps, the second comes before the first one's question is drawn.
    if (underWay.has(row.value) && pages.inArea(area).length === 0) return;
    if (!(await pages.backToStart(area))) return;
    underWay.add(row.value);
    await attempt(here, () => row.open(here));
    underWay.delete(row.value);
  }

  const lang = useLang();
  return (
    <nav className={styles.card} aria-label={lang.tx("Profile")} data-testid="v4-profile-card">
      {rows.map((row) => (
        <CardRow key={row.value} row={row} onTap={() => void open(row)} />
      ))}
      <V4Hairline />
      <CardRow row={deleteRow} danger onTap={() => void open(deleteRow)} />
    </nav>
  );
}

interface CardRowProps {
  row: ProfileMenuRow;
  danger?: boolean;
  onTap: () => void;
}

function CardRow({ row: { icon, label, value }, danger = false, onTap }: CardRowProps) {
  return (
    <button
      type="button"
      className={styles.row}
      data-danger={danger}
      data-testid={`v4-card-${value}`}
      onClick={onTap}
    >
      <Icon name={icon} size={20} />
      <Text className={styles.choice}>{label}</Text>
    </button>
  );
}
