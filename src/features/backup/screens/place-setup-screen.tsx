/*
 * Shows the form for one kind of backup place, tries the place out, and saves it only if the trial
 * succeeds. `placeSetup` says which fields, switches and folder choice the kind needs; what the
 * user enters gathers in `entries`, apart from the `settings` that came with the preset or a
 * chosen folder. `add` joins the two, runs the check and, if the server's key is unknown, has
 * `isTrusted` ask the user in the middle of it. The saved place is handed to whoever opened the
 * page through `close`.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { sameValues } from "#core/same-data.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import { destinationFor } from "../places/destination-for.ts";
import type { BackupPlace, PlaceSettings } from "../places/place.ts";
import { emptyForm, filledIn, missingFrom } from "../places/place-form.ts";
import type { ServerKey } from "../places/place-kind.ts";
import { placeIcon, placeSetup } from "../places/place-kinds.ts";
import styles from "./backup.module.css";

export interface PlaceSetupProps {
  /**
   * Chooses the form: fields, switches, title and sign-in all follow from it.
   */
  kind: string;
  /** What is known of it already. */
  preset: PlaceSettings;
  /** The user looks for backups there, and those of a full server can be restored, too. */
  toRestore: boolean;
}

/** Adds a place once it has shown that backups can be written there. */
export function PlaceSetupScreen({
  kind,
  preset,
  toRestore,
  close,
}: PlaceSetupProps & PageProps<BackupPlace>) {
  const here = usePlace();
  const { backups, media, program } = here.app;
  const { platform } = program;
  const setup = placeSetup(kind, preset, here.app);
  const { choosesFolder, fields = [], intro, switches = [], title } = setup;
  // Holds what isn't typed: the preset, and the path and pass of a chosen folder.
  const [settings, setSettings] = useState(preset);
  // The form as it was when the page opened. `setup` is built anew at each render, but this is
  // worked out once, so there is a fixed state to compare `entries` with.
  const [begun] = useState(() => emptyForm(setup, preset));
  const [entries, setEntries] = useState(begun);
  // Builds on the latest entries rather than on those of this render, so two quick changes don't
  // undo each other. Switches use it too, with "1" and "0" as their text.
  const enter = (key: string, text: string) => setEntries((last) => ({ ...last, [key]: text }));
  const [error, setError] = useState<string>();

  const pickFolder = useAction(async () => {
    const folder = await media.saving.chooseFolder();
    // Closing the folder dialog without a choice keeps the folder chosen before.
    if (!folder) return;
    setSettings({ ...settings, ...(await platform.backupFolders.passFor(folder)) });
    setError(undefined);
  });

  // Goes from the cheap checks to the costly one, and each refusal returns before anything is
  // saved. The order matters: folder, sign-in, empty fields, the trial at the destination, the
  // organisation's rule, and only then saving.
  const add = useAction(async () => {
    setError(undefined);
    if (choosesFolder && !settings.path) return setError("Choose a folder first.");
    // Undefined means both that this kind has no sign-in and that signing in went well; a text is
    // the reason to stop.
    const refusal = await setup.signIn?.();
    if (refusal !== undefined) return setError(refusal);
    const missing = missingFrom(setup, entries);
    if (missing.length > 0) return setError(`Fill in: ${missing.join(", ")}.`);
    // The secret is kept apart from the settings from here on, and is passed separately to the
    // trial and to saving.
    const { secret, settings: filled } = filledIn(setup, entries);
    // What was typed wins over a preset value of the same name.
    const s = { ...settings, ...filled };
    // Lives for one press of the button. If the trial fails after the user has trusted a key, the
    // next press starts without it.
    let trusted: string | undefined;
    const trustHostKey = async ({ pin, shown }: ServerKey) => {
      // A check may meet the same key more than once, and the user is asked about it just once. A
      // different key is a new question.
      if (trusted === pin) return true;
      if (!(await isTrusted(here, s.host ?? "", shown))) return false;
      trusted = pin;
      return true;
    };
    // Stands in for the place during the trial. Its id isn't the saved one, which comes from
    // `addBackupPlace`.
    const probe = { id: "probe", kind, on: true, s };
    const given = { ...(await backups.places.needsOf(probe, secret)), trustHostKey };
    // The result is a text for the user, or undefined if all went well. `toRestore` goes along
    // because a full server will do for somebody who only wants to restore.
    const problem = await backups.places.checkBackupPlace(() => destinationFor(probe, given), { toRestore });
    if (problem !== undefined) return setError(problem);
    // Read after the trial, so a rule that arrived while it ran still stops the saving.
    if (backups.orgRule.note) return setError(backups.orgRule.note);
    // A key that the user has just trusted is saved with the place. If no question was asked, the
    // settings go in as they are, with any `hostkey` they already had.
    const place = await backups.places.addBackupPlace(kind, trusted ? { ...s, hostkey: trusted } : s, secret);
    await backups.schedule.planWeekly();
    // Whoever restores sees what was found there. Nobody knows yet whether it takes new ones.
    if (!here.gone && !toRestore)
      showVelmuraSnack(here, ["{0} added ✓ · backups go there every week", [title]], { kind: "success" });
    // The opener needs the place itself: the page of an edited place compares ids to see whether
    // the old one must go.
    close(place);
  });
  // Compares values, so text that was typed and taken back doesn't count as a change. While `add`
  // runs, the form doesn't count as changed either.
  useChangedForm(!sameValues(entries, begun) && !add.busy);

  return (
    <SettingsFrame title={title}>
      <GlassCard inset={16} radius={12}>
        <div className={styles.status}>
          <IconOrb name={placeIcon(kind)} size={42} />
          <Text {...worded(intro)} as="p" />
        </div>
      </GlassCard>
      {choosesFolder && (
        <ListPanel>
          <PanelRow
            icon="folder"
            title={settings.path ? "Folder" : "Choose a folder"}
            subtitle={settings.path ? verbatim(settings.path) : "Nothing chosen yet"}
            onTap={pickFolder.run}
            testId="place-pick-folder"
          />
        </ListPanel>
      )}
      {fields.map(({ key, label, hint, secret = false, keyboard, lines = 1, warning }) => (
        <div key={key} className={styles.field}>
          <Text>{label}</Text>
          <TextField
            name={label}
            hint={hint}
            value={entries[key] ?? ""}
            onChange={(text) => enter(key, text)}
            readOnly={add.busy}
            obscure={secret && lines === 1}
            plain
            minLines={lines}
            keyboardType={keyboard}
            testId={`place-field-${key}`}
          />
          {warning && (
            <Text as="p" role="status" className={styles.problem}>
              {warning(entries[key] ?? "") ?? ""}
            </Text>
          )}
        </div>
      ))}
      {switches.map(({ key, title, subtitle, warnsOff = false }) => {
        // A missing entry counts as off, just like "0".
        const on = entries[key] === "1";
        return (
          <ListPanel key={key}>
            <VelmuraSwitchTile
              secondary={<IconOrb name="lock" size={42} />}
              title={title}
              subtitle={subtitle(on)}
              danger={warnsOff && !on}
              value={on}
              onChanged={(next) => add.busy || enter(key, next ? "1" : "0")}
            />
          </ListPanel>
        );
      })}
      {error !== undefined && (
        <Text as="p" role="alert" className={styles.problem} data-testid="place-setup-error">
          {error}
        </Text>
      )}
      <VelmuraButtonBar
        note={toRestore ? undefined : "Velmura reaches it and checks it can write there before saving it."}
      >
        <VelmuraButton
          label={add.busy ? "Checking…" : "Check and add"}
          icon="check"
          busy={add.busy}
          onPressed={add.run}
          testId="place-add"
        />
      </VelmuraButtonBar>
    </SettingsFrame>
  );
}

/** Asks the user whether this is the right server, since nobody else can say. */
async function isTrusted(here: Place, host: string, fingerprint: string): Promise<boolean> {
  // With the page gone there is nobody to ask, and silence must not count as trust, so the key is
  // refused.
  if (here.gone) return false;
  return velmuraConfirm(here, {
    icon: "fingerprint",
    title: "Trust this server?",
    body: [
      "This is the first time Velmura meets {0}. Its key is:\n\n{1}\n\nIf it matches the key your server shows, trust it. Velmura will refuse to send a backup if it ever changes.",
      host,
      fingerprint,
    ],
    confirmLabel: "Trust it",
  });
}
