import { useCallback, useEffect, useRef, useState } from "react";
import type { Words } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { BackupDestError, type BackupDestination, type RemoteBackup } from "../places/destination.ts";
import type { BackupPlace } from "../places/place.ts";
import { placeTitle } from "../places/place-kinds.ts";

/** One backup that was found, and where. */
export interface Found {
  readonly placeId: string;
  readonly label: string;
  readonly destination: BackupDestination;
  readonly backup: RemoteBackup;
}

/** What one place has answered. While it is looked in again, its earlier answer stands. */
interface Answer {
  readonly looking?: boolean;
  readonly found: readonly Found[];
  /** Why there is nothing of it. */
  readonly note?: Words;
}

/** Looks in all places at once. What each one answers is there as soon as it comes. */
export function useBackupSearch() {
  const here = usePlace();
  const { places, restore } = here.app.backups;
  const [answers, setAnswers] = useState<ReadonlyMap<string, Answer>>(new Map());

  const lookIn = useCallback(
    async (place: BackupPlace): Promise<void> => {
      const answer = (given: Partial<Answer>) =>
        setAnswers((before) => {
          const found = before.get(place.id)?.found ?? [];
          return new Map(before).set(place.id, { found, ...given });
        });
      const label = placeTitle(place);
      answer({ looking: true });
      try {
        const destination = await places.destinationOf(place);
        if (!destination.canList) return answer({ found: [] });
        const found = (await restore.backupsIn(destination)).map((backup) => ({
          ...{ backup, destination, label },
          placeId: place.id,
        }));
        answer(found.length > 0 ? { found } : { found, note: ["Nothing on {0} for these 12 words.", label] });
      } catch (error) {
        const name = error instanceof Error ? error.name : "unknown";
        const note: Words =
          error instanceof BackupDestError
            ? ["{0}: {1}", label, error.message]
            : [`{0} could not be reached (${name}).`, label];
        answer({ note });
      }
    },
    [places, restore],
  );

  const lookEverywhere = useCallback(async (): Promise<void> => {
    await Promise.all(places.backupPlaces.map(lookIn));
  }, [lookIn, places]);

  const hasLooked = useRef(false);
  useEffect(() => {
    if (hasLooked.current) return;
    hasLooked.current = true;
    void lookEverywhere();
  }, [lookEverywhere]);

  const all = [...answers.values()];
  const found = all.flatMap((answer) => answer.found);
  return {
    found: found.toSorted((a, b) => (b.backup.created ?? 0) - (a.backup.created ?? 0)),
    looking: all.some((answer) => answer.looking),
    notes: all.flatMap(({ note }) => (note ? [note] : [])),
    lookIn,
    lookEverywhere,
  };
}
