/*
 * Draws the settings page on which languages and reaction packs are kept current. When it opens,
 * and again on a tap in its header, it fetches the index of languages and then that of reaction
 * packs. The rows don't get these results from the fetch but read them from the app's state. A
 * language row updates or removes its own pack, while reaction packs are only counted here and
 * managed on a page of their own.
 */
import { useEffect, useEffectEvent } from "react";
import { webHostOf } from "#build";
import type { PageProps } from "#core/pages.ts";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { LanguagePicker } from "#ui/language/language-picker.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel, PanelSection } from "#ui/settings/panels.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useSetting } from "#ui/use-setting.ts";
import styles from "./add-ons.module.css";
import { CheckAgain } from "./check-again.tsx";
import { openReactionPacks } from "./open-reaction-packs.ts";

/** What can be added to Velmura: languages and reaction packs, and whether they keep themselves current. */
export function AddOnsScreen() {
  const here = usePlace();
  const { faces, languages, program } = here.app;
  const host = webHostOf(program.build);
  const [updates, setUpdates] = useSetting("packsAutoUpdate");
  // A failed language index is read from the app's state, not caught from `refresh`, so the note
  // appears whoever started the fetch.
  const problem = useApp(() => languages.langIndexError);
  // The two fetches run one after the other. If the first one rejects, the second isn't started.
  const refresh = useAction(async () => {
    await languages.refreshLangIndex();
    // Why there is none is told on the page of the reaction packs.
    await faces.packs.mmFetchIndex().catch(() => {});
  });
  // An effect event sees the latest `refresh.run` without being a dependency, so the effect below
  // can keep its empty list and doesn't fetch again on each render.
  const begin = useEffectEvent(refresh.run);
  // `void` drops the promise, because an effect may return nothing but a cleanup function.
  useEffect(() => void begin(), []);
  return (
    <SettingsFrame title="Add-ons" actions={<CheckAgain busy={refresh.busy} onTap={refresh.run} />}>
      <Text as="p" className={styles.note} slots={[host]}>
        {"Add-ons are signed by Velmura and fetched from {0} the way an app update is: no account, no token."}
      </Text>
      <ListPanel>
        <VelmuraSwitchTile
          title="Update add-ons automatically"
          subtitle={
            updates
              ? "A newer version replaces yours by itself when Velmura starts."
              : "Nothing is fetched until you tap Update here."
          }
          value={updates}
          onChanged={setUpdates}
          secondary={<IconOrb name="update" size={42} />}
          contentPadding="8px 0"
          testId="packs-auto"
        />
      </ListPanel>
      <Heading text="Languages" />
      <LanguageRows host={host} />
      {problem !== undefined && (
        <Text as="p" className={styles.note}>
          {problem}
        </Text>
      )}
      <Heading text="Stickers and reactions" />
      <ListPanel>
        <ReactionsRow host={host} />
      </ListPanel>
      <Heading text="GIFs" />
      <ListPanel>
        <PanelRow
          icon="gifBox"
          title="From your gallery"
          subtitle="A GIF comes from your own photos, through the GIF icon under the message box, so no GIF catalogue sees what you pick. No pack to keep up to date."
          testId="packs-gifs"
        />
      </ListPanel>
    </SettingsFrame>
  );
}

function Heading({ text }: { text: string }) {
  return (
    <Text as="h3" className={styles.heading}>
      {text}
    </Text>
  );
}

/**
 * What a row shows of one installed language, worked out from the app's state and the published
 * index.
 */
interface LanguageState {
  code: string;
  name: string;
  busy: boolean;
  outdated: boolean;
}

function LanguageRows({ host }: { host: string }) {
  const here = usePlace();
  const { languages } = here.app;
  const lang = useLang();
  const { anyBusy, hasIndex, installed } = useAppData(() => {
    const { langBusyCode, langIndex, langInstalled, langUpdates } = languages;
    // Sorted by code, so the rows keep their order whichever pack was installed first.
    const codes = [...langInstalled.keys()].sort();
    return {
      anyBusy: langBusyCode !== undefined,
      hasIndex: langIndex !== undefined,
      installed: codes.map((code): LanguageState => {
        // Without an index, or without an entry in it, both names fall back to the code, and the
        // row shows just "de". With the names "Deutsch" and "German" it shows "Deutsch · German";
        // equal names are shown once.
        const { english = code, name = code } = langIndex?.find((one) => one.code === code) ?? {};
        return {
          code,
          name: name === english ? name : `${name} · ${english}`,
          busy: code === langBusyCode,
          outdated: langUpdates.includes(code),
        };
      }),
    };
  });
  // Undefined when the language in use has no installed pack, as with the built-in English. It is
  // an element of `installed` itself, which is why the rows can be compared with it by identity.
  const active = installed.find(({ code }) => code === lang.code);

  async function choose(): Promise<void> {
    // Not awaited, so the sheet opens at once and doesn't wait for the network.
    languages.refreshLangIndex();
    await showVelmuraModal(here, LanguageSheet, {});
  }
  return (
    <ListPanel>
      <PanelRow
        icon="language"
        title="English"
        subtitle={lang.pack ? "Built in" : "Built in · in use"}
        testId="packs-lang-en"
      />
      {installed.map((language) => (
        <LanguageRow
          key={language.code}
          language={language}
          isActive={language === active}
          anyBusy={anyBusy}
          hasIndex={hasIndex}
          here={here}
          host={host}
        />
      ))}
      <PanelRow
        icon="language"
        title="Language of the app"
        subtitle={verbatim(active?.name ?? lang.pack?.name ?? "English")}
        onTap={() => attempt(here, choose)}
        testId="packs-lang-choose"
      />
    </ListPanel>
  );
}

function LanguageSheet({ close }: PageProps) {
  return (
    <PanelSection padding="16px">
      <LanguagePicker close={close} />
    </PanelSection>
  );
}

interface LanguageRowProps {
  /** Stays when the row goes with its language. */
  here: Place;
  language: LanguageState;
  isActive: boolean;
  /**
   * True while the pack of some language is being worked on, not necessarily this one.
   */
  anyBusy: boolean;
  /**
   * Without an index nothing is known about newer versions, so the row then says "On this device"
   * instead of "Up to date".
   */
  hasIndex: boolean;
  host: string;
}

function LanguageRow({ language, isActive, anyBusy, hasIndex, here, host }: LanguageRowProps) {
  const { languages } = here.app;
  const { busy, code, name, outdated } = language;
  // The outcome is told from `here`, which belongs to the list and not to this row.
  const update = useAction(async () =>
    tellOutcome(here, await languages.updateLanguagePack(code), "Language pack updated"),
  );
  const remove = useAction(async () => {
    const confirmed = await velmuraConfirm(here, {
      icon: "language",
      title: ["Remove {0}?", name],
      body: ["The pack leaves this device. Choosing the language again fetches it from {0}.", host],
      confirmLabel: "Remove",
      danger: true,
    });
    // Nothing has been changed up to this point, so declining leaves the pack as it was.
    if (!confirmed) return;
    await languages.removeLanguagePack(code);
    // By now the row may have gone with its language, but `here` is the place of the whole list.
    // Only when that has gone too is the message left out.
    if (!here.gone) showVelmuraSnack(here, ["{0} removed", name], { kind: "success" });
  });
  // The order decides: a pack that is being updated may still be listed as outdated, and then
  // reads "Updating…".
  const state = busy
    ? "Updating…"
    : outdated
      ? "Update available"
      : hasIndex
        ? "Up to date"
        : "On this device";
  const lang = useLang();
  // An outdated pack offers "Update" as long as no pack is busy. Otherwise "Remove" is offered,
  // but neither for the language in use nor for the pack that is busy. So the language in use has
  // no button at all when it is current.
  const control =
    outdated && !anyBusy ? (
      <VelmuraRowAction label="Update" onTap={update.run} testId={`packs-lang-update-${code}`} />
    ) : (
      !isActive &&
      !busy && (
        <VelmuraRowAction
          label="Remove"
          kind="secondary"
          onTap={remove.run}
          testId={`packs-lang-remove-${code}`}
        />
      )
    );
  // For the language in use both halves are translated before they are joined, since the joined
  // line is passed on verbatim.
  return (
    <PanelRow
      icon="language"
      title={verbatim(name)}
      subtitle={isActive ? verbatim(`${lang.tx("In use")} · ${lang.tx(state)}`) : state}
      control={control}
      testId={`packs-lang-${code}`}
    />
  );
}

function ReactionsRow({ host }: { host: string }) {
  const here = usePlace();
  const { count, updates } = useApp(({ faces: { packs } }) => ({
    count: packs.mmPacks.length,
    updates: packs.mmUpdatesAvailable,
  }));
  return (
    <PanelRow
      icon="theaterComedy"
      title="Reaction packs"
      subtitle={reactionsLine(count, updates, host)}
      dot={updates > 0}
      onTap={() => openReactionPacks(here)}
      testId="packs-reactions"
    />
  );
}

/**
 * Gives a template with its values instead of a finished sentence, so that it can still be
 * translated. No packs comes first, whatever `updates` says. With 3 packs, 0 updates gives "3 on
 * this device · up to date" and 2 gives "3 on this device · 2 updates available"; a single update
 * has its own sentence for the singular.
 */
function reactionsLine(count: number, updates: number, host: string): Words {
  if (count === 0) return ["None yet · get the Velmu and Nubix packs from {0}", host];
  if (updates === 0) return ["{0} on this device · up to date", count];
  if (updates === 1) return ["{0} on this device · 1 update available", count];
  return ["{0} on this device · {1} updates available", count, updates];
}
