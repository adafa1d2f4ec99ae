/*
 * Lists the reaction packs on this device above the published ones, and installs, updates or
 * removes them. The installed packs are read from the app's state, while `usePublished` keeps what
 * belongs to this screen: the index, one problem for the whole list, and progress and problems by
 * pack id, so that several downloads can run side by side. When the screen was opened for a wanted
 * pack, the first refresh goes on to download it. The message of a `PackError` is shown to the
 * user as it stands; other errors are logged or passed on.
 */
import { useEffect, useRef, useState } from "react";
import { webHostOf } from "#build";
import { PackError } from "#crypto/primitives/signed-pack.ts";
import { logError } from "#platform/log-error.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import type { MmPack } from "../packs/mm-pack.ts";
import { type MmPackIndexEntry, megabytes } from "../packs/pack-index.ts";
import styles from "./add-ons.module.css";
import { CheckAgain } from "./check-again.tsx";

/** The reaction packs of this device, and the published ones. */
export function ReactionPacksScreen({ wantedPackId }: { wantedPackId?: string | undefined }) {
  const { build, platform } = usePlace().app.program;
  const host = webHostOf(build);
  // The word for the kind of device is translated by itself before it goes into the slot of the
  // note.
  const device = useLang().tx(platform.device.word);
  return (
    <SettingsFrame title="Reaction packs">
      <Text as="p" className={styles.note} slots={[host, device]}>
        {
          "Reaction loops and stickers drawn with a character's face. Packs are signed by Velmura and fetched from {0} the way an app update is — no account, no token. What you send is sealed to the chat; what you search and browse never leaves this {1}."
        }
      </Text>
      <InstalledPacks />
      <PublishedPacks host={host} wantedPackId={wantedPackId} />
    </SettingsFrame>
  );
}

function InstalledPacks() {
  const here = usePlace();
  const packs = useApp(({ faces }) => faces.packs.mmPacks);
  return (
    <>
      <Text as="h3" className={styles.heading}>
        On this device
      </Text>
      {packs.length === 0 ? (
        <Text as="p" className={styles.note}>
          No reaction pack yet. Get one below and the tray fills.
        </Text>
      ) : (
        <ListPanel>
          {packs.map((pack) => (
            <InstalledRow key={pack.id} here={here} pack={pack} />
          ))}
        </ListPanel>
      )}
    </>
  );
}

/** What becomes of a removal is told from `here`, which stays when the row goes with its pack. */
function InstalledRow({ here, pack }: { here: Place; pack: MmPack }) {
  const { packs } = here.app.faces;
  // Undefined until the size has been read, so the row first appears without it. A changed `pack`
  // object, as after an update, has it read again.
  const { value: bytes } = useRead(() => packs.mmPackBytes(pack.id), [packs, pack]);
  // Whatever isn't a loop counts as a sticker: 12 templates with 8 loops give 8 reactions and 4
  // stickers.
  const loops = pack.templates.filter(({ kind }) => kind === "loop").length;
  const counts = [loops, pack.templates.length - loops, pack.version] as const;

  async function remove(): Promise<void> {
    const confirmed = await velmuraConfirm(here, {
      icon: "theaterComedy",
      title: ["Remove {0}?", pack.name],
      body: 'Reactions from this pack that are already in your chats show a "get the pack" tile until it is back. You can get it again here any time.',
      confirmLabel: "Remove",
      danger: true,
    });
    if (!confirmed) return;
    await packs.removeStickerPack(pack.id);
    // The name comes from the `pack` this row was drawn with, so it is still at hand after the
    // removal.
    if (!here.gone) showVelmuraSnack(here, ["{0} removed", pack.name], { kind: "success" });
  }

  return (
    <PanelRow
      icon="theaterComedy"
      title={verbatim(pack.name)}
      subtitle={
        bytes === undefined
          ? ["{0} reactions · {1} stickers · v{2}", ...counts]
          : ["{0} reactions · {1} stickers · v{2} · {3}", ...counts, megabytes(bytes)]
      }
      control={
        <VelmuraRowAction
          label="Remove"
          kind="secondary"
          onTap={() => attempt(here, remove)}
          testId={`pack-remove-${pack.id}`}
        />
      }
      testId={`pack-${pack.id}`}
    />
  );
}

/** What the screen knows of the published packs, beside what is installed. */
function usePublished(wantedPackId: string | undefined) {
  const here = usePlace();
  const { log, faces } = here.app;
  const { packs } = faces;
  // Undefined until the first fetch has succeeded, which tells "Checking…" from an index that is
  // empty.
  const [index, setIndex] = useState<readonly MmPackIndexEntry[]>();
  const [problem, setProblem] = useState<string>();
  const [busy, setBusy] = useState(false);
  // Fractions from 0 to 1 by pack id. A pack has an entry only while it is being downloaded, and
  // having one is what disables its button.
  const [progress, setProgress] = useState<ReadonlyMap<string, number>>(new Map());
  const [problems, setProblems] = useState<ReadonlyMap<string, string>>(new Map());
  const begun = useRef(false);

  // Doesn't reject when a download fails: the reason is put into `problems` under the id of the
  // pack, and the other rows are unaffected.
  async function get(entry: MmPackIndexEntry): Promise<void> {
    const { bytes, id, name } = entry;
    // React compares state by identity, so the map is copied and not changed in place. Starting
    // from the latest map keeps the progress of other downloads that run meanwhile.
    const tell = (fraction: number) => setProgress((all) => new Map(all).set(id, fraction));
    // Set before the first `await`, so the button shows "0%" and is disabled from the start. With
    // 500 of 2000 bytes received the fraction is 0.25, shown as "25%".
    tell(0);
    setProblems((all) => without(all, id));
    try {
      const installed = await packs.mmGetPack(entry, (received) => tell(received / bytes));
      // Without a name in `installed` no success is told.
      if (installed !== undefined && !here.gone)
        showVelmuraSnack(here, ["{0} is ready in the reaction tray", installed], { kind: "success" });
    } catch (error) {
      // A `PackError` brings its own words for the user and isn't logged. Anything else is logged,
      // and the user reads a general sentence.
      if (!(error instanceof PackError)) logError(log, "mm_get_fail", error, { id });
      const why = error instanceof PackError ? error.message : `Could not install ${name}`;
      setProblems((all) => new Map(all).set(id, why));
    }
    // Reached after success and failure alike, because the `catch` above doesn't throw again. The
    // button can then be tapped once more.
    setProgress((all) => without(all, id));
  }

  // Fetches the index and then, if `thenGet` names a pack that is published but not installed,
  // that pack. `force` asks for an index of no age at all, as the button does.
  async function refresh({ force = false, thenGet }: { force?: boolean; thenGet?: string | undefined } = {}) {
    setBusy(true);
    setProblem(undefined);
    try {
      // Without `thenGet` no id matches, so nothing is downloaded. Both uses ask `packs` anew
      // whether the pack is installed.
      const isWanted = ({ id }: MmPackIndexEntry) => id === thenGet && !packs.mmPack(id);
      let entries = await packs.mmFetchIndex(force ? { maxAge: 0 } : {});
      // The pack may have been published since the index was fetched.
      if (thenGet && !packs.mmPack(thenGet) && !entries.some(isWanted))
        entries = await packs.mmFetchIndex({ maxAge: 0 });
      // Once the user has left, the wanted pack is no longer downloaded. `finally` still runs.
      if (here.gone) return;
      setIndex(entries);
      const wanted = entries.find(isWanted);
      // Awaited, so the button for checking again stays busy until the wanted pack is done.
      if (wanted) await get(wanted);
    } catch (error) {
      // Other errors go on to `attempt`, which wraps both calls of `refresh`.
      if (!(error instanceof PackError)) throw error;
      setProblem(error.message);
    } finally {
      setBusy(false);
    }
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => {
    // In development React's strict mode runs effects twice. The ref outlasts the second run and
    // keeps the wanted pack from being fetched two times.
    if (begun.current) return;
    begun.current = true;
    attempt(here, () => refresh({ thenGet: wantedPackId }));
  }, []);
  return { busy, get, index, problem, problems, progress, refresh };
}

function PublishedPacks({ host, wantedPackId }: { host: string; wantedPackId: string | undefined }) {
  const here = usePlace();
  const { busy, get, index, problem, problems, progress, refresh } = usePublished(wantedPackId);
  // A problem goes before everything else: after a failed refresh it takes the place of the list,
  // even if an earlier index is still held.
  const empty = problem ?? (index ? "No packs are published yet." : "Checking…");
  return (
    <>
      <div className={styles.from}>
        <Text as="h3" className={styles.heading} slots={[host]}>
          {"From {0}"}
        </Text>
        <CheckAgain busy={busy} onTap={() => attempt(here, () => refresh({ force: true }))} />
      </div>
      {problem !== undefined || !index?.length ? (
        <Text as="p" className={styles.note} data-testid="packs-state">
          {empty}
        </Text>
      ) : (
        <ListPanel>
          {index.map((entry) => (
            <PublishedRow
              key={entry.id}
              entry={entry}
              problem={problems.get(entry.id)}
              progress={progress.get(entry.id)}
              onGet={() => get(entry)}
            />
          ))}
        </ListPanel>
      )}
    </>
  );
}

interface PublishedRowProps {
  entry: MmPackIndexEntry;
  problem: string | undefined;
  progress: number | undefined;
  onGet: () => void;
}

function PublishedRow({ entry, problem, progress, onGet }: PublishedRowProps) {
  const lang = useLang();
  const { bytes, characters, id, loops, name, stickers, version } = entry;
  const installed = useApp(({ faces }) => faces.packs.mmInstalledVersion(id));
  // Packs that name no characters leave that part out, so no empty piece stands between two dots.
  const facts = [
    lang.tx("{0} reactions", loops),
    lang.tx("{0} stickers", stickers),
    ...(characters.length > 0 ? [characters.join(", ")] : []),
    `v${version}`,
    megabytes(bytes),
  ];
  // A newer version on the device also counts as current: with 3 installed and 2 published the
  // button reads "Up to date" and can't be tapped, so nothing is downgraded.
  const isCurrent = installed !== undefined && installed >= version;
  const label = installed === undefined ? "Get" : isCurrent ? "Up to date" : "Update";
  return (
    <PanelRow
      icon="theaterComedy"
      title={verbatim(name)}
      subtitle={problem ?? verbatim(facts.join(" · "))}
      control={
        <VelmuraRowAction
          label={progress === undefined ? label : ["{0}%", Math.round(progress * 100)]}
          onTap={isCurrent || progress !== undefined ? undefined : onGet}
          testId={`pack-get-${id}`}
        />
      }
      testId={`published-${id}`}
    />
  );
}

/**
 * Gives a new map and leaves the old one untouched, as React state needs. An id that isn't in it
 * does no harm.
 */
function without<Value>(all: ReadonlyMap<string, Value>, id: string): ReadonlyMap<string, Value> {
  return new Map([...all].filter(([one]) => one !== id));
}
