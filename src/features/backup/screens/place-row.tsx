/*
 * Draws a backup place as a row that tells how its backups fare, opens the place's page on a tap
 * and carries a switch for turning it on or off. What the row shows comes from the app's state
 * through `useApp`, and `statusLine` boils it down to one sentence. The switch keeps no state of
 * its own: it writes to the app's places, and the row follows from `place.on`.
 */
import type { AppState } from "#core/hall.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { OnOffBadge } from "#ui/settings/switch-tile.tsx";
import { useAction } from "#ui/use-action.ts";
import type { BackupPlace } from "../places/place.ts";
import { placeIcon, placeTitle } from "../places/place-kinds.ts";
import styles from "./backup.module.css";
import { backupWhen, bytesLabel, openOnlyHere } from "./labels.ts";
import { PlaceScreen } from "./place-screen.tsx";

/** One place, how its last backup went, and whether the next one goes there. */
export function PlaceRow({ place }: { place: BackupPlace }) {
  const here = usePlace();
  const lang = useLang();
  const { id, kind, on } = place;
  const title = placeTitle(place);
  const failing = useApp(({ backups }) => backups.places.needsCare(id));
  // Without it the row has no switch, and a place without a status says "No backup here", since
  // "yet" would promise one.
  const canSeal = useApp(({ backups }) => backups.keys.canSeal);
  const subtitle = useApp((app) => statusLine(app, place));
  const turn = useAction(() => here.app.backups.places.setBackupPlaceOn(id, !on));
  return (
    <PanelRow
      icon={placeIcon(kind)}
      title={title}
      subtitle={subtitle}
      danger={failing}
      onTap={() => openSettingsPage(here, PlaceScreen, { placeId: id })}
      testId={`backup-place-${id}`}
      control={
        canSeal && (
          <button
            type="button"
            role="switch"
            aria-checked={on}
            aria-label={lang.tx("Back up to {0}", [title])}
            className={styles.badge}
            data-testid={`backup-place-on-${id}`}
            onClick={turn.run}
          >
            <OnOffBadge on={on} />
          </button>
        )
      }
    />
  );
}

/**
 * The first case that fits wins, so a failure is told before the news that only this device opens
 * the backups. With a last success today at 09:30 and 131,072 bytes, the result is "Last backup
 * today 09:30 · 128 KB"; with a size of 0, the dot and the size are left out.
 */
function statusLine(app: AppState, { id, on }: BackupPlace): Words {
  const { backups } = app;
  const status = backups.places.placeStatus.get(id);
  if (!status && !backups.keys.canSeal) return "No backup here";
  if (!status) return on ? "No backup here yet" : "Off";
  const { err = "", lastOk, lastTry, size = 0 } = status;
  if (backups.places.isFailing(id)) return `Last try ${backupWhen(lastTry, app)} did not go through: ${err}`;
  if (app.backups.keys.openOnlyHere) return openOnlyHere(app);
  const last = `Last backup ${backupWhen(lastOk, app)}`;
  return size > 0 ? `${last} · ${bytesLabel(size)}` : last;
}
