/*
 * Lets the user tick up to two numbers to be found by, and hands the choice to `findable`. SIM
 * numbers, published numbers and the typed one are merged into options on each render, while
 * `chosen` holds the ticked numbers in normalized form, so that plain string comparison is enough.
 * The save button runs `turnOn` or `turnOff`, depending on the switch. A problem stays on the
 * screen as an error; otherwise both end in `leave`, which records that the question was asked
 * before it closes the page.
 */
import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { countryOf } from "#platform/country.ts";
import type { SimRead } from "#platform/platform.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TickRow } from "#ui/lists/tick-row.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { useNoWayBack } from "#ui/use-way-back.ts";
import { normalize, regionOf } from "../phone-numbers.ts";
import { optionsOf, slotsFor, waitingOf } from "./discovery-choice.ts";
import styles from "./discovery-screens.module.css";

const tooMany = "Up to two numbers can be findable — untick one first.";

/** Where the user decides whether people who have their number may find them, and by which. It closes with true. */
export function DiscoveryScreen({ firstRun, close }: { firstRun: boolean } & PageProps<true>) {
  const here = usePlace();
  const { discovery, program } = here.app;
  const { findable } = discovery;
  const { device, telephony } = program.platform;
  const word = useLang().tx(device.word);
  const published = useApp(() => findable.discoveryNumbers);
  // The first run proposes "on", though nothing is published until the user saves. This and
  // `chosen` take only their starting values from `findable`: later changes there don't move the
  // switch or the ticks.
  const [on, setOn] = useState(firstRun || findable.discoveryOn);
  const [chosen, setChosen] = useState(findable.discoveryOwnNumbers);
  const [text, setText] = useState("");
  const [addedOther, setAddedOther] = useState(false);
  const [error, setError] = useState<Words>();
  const [simRead, setSimRead] = useState<SimRead>();
  /** What the relay says. Another device of the account may have published a number. */
  const { value: hasBeacon } = useRead(() => findable.hasBeacon(), [findable]);
  // The app bar hides its back and home buttons on the first run as well, so the ways out are the
  // buttons at the bottom, and those pass through `leave`.
  useNoWayBack(firstRun);

  // A text without a country code is read in the country of the first own number, else that of the
  // device. With "+4915123456701" as the own number, "0151 23456702" becomes "+4915123456702".
  const read = (written: string) =>
    normalize(written, regionOf(findable.discoveryOwnNumbers[0], countryOf(device)));
  // Undefined while the text is empty or no valid number yet, so a half-typed number gets no row.
  const typed = read(text);
  // The order decides which duplicate survives: a typed or published number that is also on a SIM
  // shows up as the SIM's row.
  const options = optionsOf(simRead?.numbers ?? [], published, typed, read);
  // Once the other SIMs were asked for, nothing waits any more. Without this flag, unticking such
  // a SIM would hide its row again.
  const waiting = addedOther ? [] : waitingOf(options, chosen);
  // The card in a laptop is often another one than that of the user's phone, so a number can always be typed.
  const canChoose = !telephony || text.trim() !== "" || options.some(({ number }) => number);

  const readSims = useAction(async () => {
    const found = await telephony?.readSims();
    setSimRead(found);
    // Works on `found`, because `simRead` and `options` in this closure still belong to the render
    // before the read. The empty slots and the missing typed number leave only the SIMs as
    // candidates.
    const first = optionsOf(found?.numbers ?? [], [undefined, undefined], undefined, read).find(
      ({ number }) => number,
    )?.number;
    // The first usable SIM is ticked only as a proposal: not when discovery is on already, and not
    // over a choice made meanwhile. The updater sees the newest `chosen`, so a number typed during
    // the read wins.
    if (first && !findable.discoveryOn) setChosen((before) => (before.length > 0 ? before : [first]));
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => {
    // Without telephony no read starts and `simRead` stays undefined, so no SIM note appears and
    // the number has to be typed.
    if (telephony) readSims.run();
  }, []);

  /** What a choice lacked is nobody's concern once there is nothing to choose. */
  function turn(next: boolean): void {
    setOn(next);
    setError(undefined);
  }

  // Each tick and each keystroke passes through here. Duplicates go first, so a typed number that
  // is ticked already doesn't count twice. A third number is refused with an error and the first
  // two stay: "+1", "+3", "+4" gives "+1", "+3". A choice that fits clears the error.
  function choose(numbers: string[]): void {
    const unique = [...new Set(numbers)];
    setError(unique.length > 2 ? tooMany : undefined);
    setChosen(unique.slice(0, 2));
  }

  function type(written: string): void {
    const next = read(written);
    // `typed` is still the number from before this keystroke. It leaves the choice so that the new
    // one can replace it; otherwise each valid number passed through while typing would stay
    // ticked and use up the two places. A published number stays, since it has a row of its own
    // and must be unticked there.
    const kept = chosen.filter((number) => number !== typed || published.includes(number));
    setText(written);
    choose(next ? [...kept, next] : kept);
  }

  // The shared way out of saving and skipping. The mark is awaited before the page closes, and
  // "Not now" sets it too, without changing what is published.
  async function leave(notice?: Words): Promise<void> {
    await findable.markDiscoveryAsked();
    if (notice) showVelmuraSnack(here, notice, { kind: "success" });
    close(true);
  }

  async function turnOn(): Promise<void> {
    // Goes through the options rather than through `chosen`, so a number without a row is never
    // published, and the result has the order of the list.
    const picked = options.flatMap(({ number }) => (number && chosen.includes(number) ? number : []));
    // Unreadable text stops the save even if another number is ticked, so that a mistyped number
    // isn't silently passed over.
    if (text.trim() && !typed)
      return setError("That does not read as a phone number — add the country code, like +91.");
    // With telephony, an empty field and no option that has a number, there is nothing to decide.
    // The button then reads "OK" and only marks the question as asked.
    if (picked.length === 0 && !canChoose) return leave();
    if (picked.length === 0)
      return setError(
        options.length === 0
          ? "Type your number, or turn the switch off."
          : "Tick a number to make findable, or turn the switch off.",
      );
    // The slots are worked out against what is published now: with "+3", "+4" published and "+4",
    // "+1" picked, "+4" stays second and "+1" takes the first slot. A published number that was
    // unticked loses its slot.
    const problem = await findable.setDiscoveryNumbers(slotsFor(published, picked));
    if (problem) return setError(problem);
    await leave(
      picked.length > 1
        ? "People who have either of your numbers can find you"
        : "People who have your number can find you",
    );
  }

  async function turnOff(): Promise<void> {
    // Three outcomes: true means there is something to delete, false that there is nothing, and
    // undefined that it isn't known. An answer that `useRead` already has is reused, even a false
    // one; only a missing answer asks again. `disableDiscovery` runs for true alone.
    const isFindable = findable.discoveryOn || (hasBeacon ?? (await findable.hasBeacon()));
    const problem = isFindable && (await findable.disableDiscovery());
    if (problem) return setError(problem);
    // Without the relay's word, nobody knows that it is gone.
    await leave(isFindable === undefined ? undefined : "Discovery is off — the fingerprint is gone");
  }

  const save = useAction(async () => {
    setError(undefined);
    await (on ? turnOn() : turnOff());
  });
  const skip = useAction(() => leave());
  const whenOn = findable.discoveryOn ? "Save" : "Turn on";
  // `hasBeacon` counts here as well, so "Turn off" is offered even if the number was published by
  // another device of the account.
  const whenOff = findable.discoveryOn || hasBeacon ? "Turn off" : "Continue";
  // A running SIM read counts as if there were a choice, so the label doesn't show "OK" before it
  // is known whether a SIM has a usable number.
  const label = on ? (canChoose || readSims.busy ? whenOn : "OK") : whenOff;

  // Switching off hides the field and the rows but keeps `text` and `chosen`, so switching on
  // again brings the same choice back. While the SIMs are being read with the switch on, the save
  // button has no handler, because that read may still tick a number.
  return (
    <PageScaffold
      column="lists"
      appBar={<VelmuraAppBar title="Find me by my number" back={!firstRun} home={!firstRun} />}
    >
      <div className={styles.column} data-testid="discovery-screen">
        <Text as="h2">Let people who have your number find you</Text>
        <Text as="p">
          We never see your number. If you turn this on, we hold a blinded fingerprint of it that only someone
          who already has your number can use. Their hello reaches you only if their number is in your address
          book too, and then it lands in your message requests, never straight in your chats.
        </Text>
        <VelmuraSwitchTile
          title="People who have my number can find me"
          value={on}
          onChanged={(on) => save.busy || turn(on)}
          contentPadding={0}
        />
        {on && readSims.busy && (
          <p className={styles.line} role="status">
            <ProgressRing size={16} />
            <Text slots={[word]}>{"Reading this {0}'s SIM cards…"}</Text>
          </p>
        )}
        {on && (
          <>
            <TextField
              name="Your mobile number"
              hint="+91 98765 43210"
              leading={<Icon name="callOutlined" size={20} />}
              keyboardType="tel"
              value={text}
              onChange={type}
              testId="discovery-typed-number"
            />
            {!telephony && (
              <Text as="p" className={styles.small} slots={[word]} data-testid="discovery-typed-note">
                {
                  "This {0} has no way to read your number, so type your own, with the country code. It is blinded on this {0} and never sent as a number."
                }
              </Text>
            )}
          </>
        )}
        {on && options.length > 0 && (
          <div>
            <Text as="h3">
              {options.length < 2
                ? "The number people can find you by"
                : "Which numbers should people be able to find you by?"}
            </Text>
            {options
              .filter((option) => !waiting.includes(option))
              .map(({ id, isSim, label, number = "", why }) => (
                <OptionRow
                  key={id}
                  id={id}
                  label={label}
                  note={
                    why ??
                    (telephony && !isSim
                      ? ["{0} · not on a SIM in this {1} — untick to remove it", number, word]
                      : verbatim(number))
                  }
                  ticked={chosen.includes(number)}
                  barred={!number || save.busy}
                  onToggle={() =>
                    choose(
                      chosen.includes(number) ? chosen.filter((one) => one !== number) : [...chosen, number],
                    )
                  }
                />
              ))}
          </div>
        )}
        {on && waiting.length > 0 && (
          <VelmuraButton
            label="Add the other SIM's number"
            icon="add"
            kind="secondary"
            testId="discovery-add-other-sim"
            onPressed={() => {
              // Empties `waiting`, which removes this button and lists the further SIMs as rows.
              setAddedOther(true);
              // Present ticks come first, so they survive the cut to two. With two numbers ticked
              // already, the added SIM appears unticked and without an error.
              setChosen([...chosen, ...waiting.flatMap(({ number }) => number ?? [])].slice(0, 2));
            }}
          />
        )}
        {on && simRead && !readSims.busy && (
          <SimNote simRead={simRead} canChoose={canChoose} word={word} onAgain={readSims.run} />
        )}
        <Text as="p" className={styles.small}>
          Honest limit: someone inside Velmura holding the signing key could test any number they like,
          without limit; everyone else is held to a daily budget. Turning this off deletes the fingerprint
          from every Velmura server within a minute.
        </Text>
        {program.accountSlots.entries.length > 1 && (
          <Text as="p" className={styles.small} data-testid="discovery-per-account">
            This is for this account only. Each of your accounts decides on its own — turn it on in each one
            you want found. If the same number is on more than one of them, people who have it see them
            together: the same person, with each account to say hello to.
          </Text>
        )}
        {error && (
          <Text
            as="p"
            role="alert"
            {...worded(error)}
            className={styles.error}
            data-testid="discovery-error"
          />
        )}
        <VelmuraButtonBar fullWidth>
          <VelmuraButton
            label={save.busy ? "Working…" : label}
            busy={save.busy}
            onPressed={on && readSims.busy ? undefined : save.run}
            testId="discovery-save"
          />
          {firstRun && (
            <VelmuraButton label="Not now" kind="secondary" onPressed={save.busy ? undefined : skip.run} />
          )}
        </VelmuraButtonBar>
      </div>
    </PageScaffold>
  );
}

interface OptionRowProps {
  id: string;
  label: Words;
  /**
   * The number itself, or the reason why the SIM's number can't be used.
   */
  note: Words;
  ticked: boolean;
  /**
   * Set for rows without a number, and for every row while a save runs, so the choice can't change
   * under it.
   */
  barred: boolean;
  onToggle: () => void;
}

/**
 * `note`, `ticked`, `barred` and `onToggle` go to the row unchanged. The label may have slots, so
 * it is turned into a plain string for `name`.
 */
function OptionRow({ id, label, ...row }: OptionRowProps) {
  return (
    <div data-testid={`findable-${id}`}>
      <TickRow {...row} name={useLang().say(label)} leading={<Icon name="simCard" />} tabIndex={0} />
    </div>
  );
}

function SimNote({
  simRead,
  canChoose,
  word,
  onAgain,
}: {
  simRead: SimRead;
  canChoose: boolean;
  word: string;
  onAgain: () => void;
}) {
  // Comes before the check for an empty list: a refusal may leave no numbers either, but asking
  // again can help there, so it needs its own text and button.
  if (simRead.state === "denied")
    return (
      <>
        <Text as="p" data-testid="discovery-why">
          {`Velmura was not allowed to read this ${word}'s SIM numbers, so none can be made findable. Allow "Phone numbers" for Velmura, then try again.`}
        </Text>
        <VelmuraButton
          label="Try again"
          icon="simCard"
          kind="secondary"
          onPressed={onAgain}
          testId="discovery-ask-again"
        />
      </>
    );
  if (simRead.numbers.length === 0)
    return (
      <Text as="p" slots={[word]} data-testid="discovery-why">
        {"No SIM card is ready in this {0}, so there is no number to make findable."}
      </Text>
    );
  // Reached when the read gave at least one SIM. If none has a usable number and nothing is typed
  // or published, this stays empty, since the rows already say why.
  return (
    canChoose && (
      <Text as="p" className={styles.small} slots={[word]}>
        {"Read from your SIM, blinded on this {0}, and never sent as a number."}
      </Text>
    )
  );
}
