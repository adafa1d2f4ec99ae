import { useCallback, useEffect, useState } from "react";
import type { AppState } from "#core/hall.ts";
import { errorKind } from "#platform/log-text.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { Words } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { cloudTitle } from "../places/cloud-kind.ts";
import { cloudRegions, VelmuraCloud } from "../places/cloud-names.ts";
import { BackupDestError, type BackupDestination } from "../places/destination.ts";
import { orgPlaceId } from "../places/org-backup-rule.ts";
import type { BackupPlace } from "../places/place.ts";
import { placeTitle, showsBackups } from "../places/place-kinds.ts";
import type { KeptBackup } from "../restore/backup-restore.ts";

/** One backup that was found, and where. */
export interface Found {
  /** Of its source. */
  readonly key: string;
  readonly label: string;
  readonly destination: BackupDestination;
  readonly backup: KeptBackup;
  /** Another account has sent it. Where none of a place opens, that may be for want of a key, and nobody can tell. */
  readonly isOthers: boolean;
}

/** Where backups may lie. It opens to nothing where this device can't look, and to several where the account has changed its words. */
interface Source {
  readonly key: string;
  readonly label: string;
  readonly open: () => Promise<readonly BackupDestination[]>;
}

/** What one source has answered. While it is looked in again, its earlier answer stands. */
interface Answer {
  readonly looking?: boolean;
  readonly found: readonly Found[];
  /** Why there is nothing of it. */
  readonly note?: Words;
}

/** Looks in Velmura's own cloud and in all places at once. What each one answers is there as soon as it comes. */
export function useBackupSearch() {
  const { app } = usePlace();
  const [answers, setAnswers] = useState<ReadonlyMap<string, Answer>>(new Map());

  const lookIn = useCallback(
    async ({ key, label, open }: Source): Promise<void> => {
      const answer = (given: Partial<Answer>) =>
        setAnswers((before) => {
          const found = before.get(key)?.found ?? [];
          return new Map(before).set(key, { found, ...given });
        });
      answer({ looking: true });
      try {
        const destinations = await open();
        if (destinations.length === 0) return answer({ found: [] });
        // A backup that is just moving along to the new words is in both places.
        const all = new Map<string, Found>();
        for (const destination of destinations) {
          const backups = await app.backups.restore.backupsIn(destination);
          const areToldApart = backups.some(({ isOfAccount }) => isOfAccount);
          for (const backup of backups) {
            const isOthers = areToldApart && backup.isOfAccount === false;
            all.set(backup.name, { backup, destination, isOthers, key, label });
          }
        }
        const found = [...all.values()];
        answer(
          found.length > 0 ? { found } : { found, note: ["Nothing on {0} for these 12 words.", [label]] },
        );
      } catch (error) {
        const note: Words =
          error instanceof BackupDestError
            ? ["{0}: {1}", [label], [error.message]]
            : [`{0} could not be reached (${errorKind(error)}).`, [label]];
        answer({ note });
      }
    },
    [app],
  );

  const lookInPlace = useCallback((place: BackupPlace) => lookIn(sourceOf(app, place)), [app, lookIn]);

  const lookEverywhere = useCallback(async (): Promise<void> => {
    const { backupPlaces } = app.backups.places;
    const others = backupPlaces.filter(({ kind }) => kind !== "cloud" && showsBackups(kind));
    const sources = [
      ...cloudRegions.map((region) => cloudSource(app, region)),
      ...others.map((place) => sourceOf(app, place)),
    ];
    await Promise.all(sources.map(lookIn));
  }, [app, lookIn]);

  // Whoever comes back to a work account gets its place and key from their organisation a little later.
  const orgPlace = useApp(({ backups }) => backups.places.backupPlaces.find(({ id }) => id === orgPlaceId));
  const readiness = useApp(({ orgs }) => orgs.backupReadiness);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it looks again then
  useEffect(() => void lookEverywhere(), [lookEverywhere, orgPlace, readiness]);

  const all = [...answers.values()];
  const found = all.flatMap((answer) => answer.found);
  return {
    // Backups that are known to open come first.
    found: found.toSorted(
      ({ backup: a }, { backup: b }) =>
        Number(b.isOfAccount === true) - Number(a.isOfAccount === true) ||
        (b.created ?? 0) - (a.created ?? 0),
    ),
    looking: all.some((answer) => answer.looking),
    notes: all.flatMap(({ note }) => (note ? [note] : [])),
    lookInPlace,
    lookEverywhere,
  };
}

/** Each region is one source, whether or not there is a place for it. */
function cloudSource({ backups }: AppState, region: (typeof cloudRegions)[number]): Source {
  return {
    key: `cloud-${region}`,
    label: cloudTitle({ region }),
    open: () => backups.cloud.allIn(region),
  };
}

function sourceOf(app: AppState, place: BackupPlace): Source {
  if (place.kind === "cloud") return cloudSource(app, VelmuraCloud.regionOf(place.s));
  return {
    key: `place-${place.id}`,
    label: placeTitle(place),
    open: async () => (showsBackups(place.kind) ? [await app.backups.places.destinationOf(place)] : []),
  };
}
