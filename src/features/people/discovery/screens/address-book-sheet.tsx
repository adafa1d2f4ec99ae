/*
 * Explains what linking contacts does and switches the link on. When it opens, `links.findPlace()`
 * is started, and `hasBook` picks which of two sets of points is shown: cards in an address book
 * of their own, or cards in a file to import. Accept waits for `setAddressBookOn(true)`: a problem
 * keeps the sheet open with its text, while success shows a snack and closes it. Reject only
 * closes.
 */
import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./discovery-screens.module.css";

/** Explains the link to the address book, and turns it on. */
export function AddressBookSheet({ close }: PageProps) {
  const here = usePlace();
  const { links } = here.app.discovery;
  const word = useLang().tx(here.app.program.platform.device.word);
  const [error, setError] = useState<string>();
  const hasBook = useApp(() => links.hasBook);
  // React takes whatever an effect returns for a cleanup function, so `void` drops the result of
  // `attempt` and the effect returns undefined.
  useEffect(() => void attempt(here, () => links.findPlace()), [here, links]);
  const accept = useAction(async () => {
    // Clears the message of an earlier try, so that it doesn't stand there while the new one runs.
    setError(undefined);
    const problem = await links.setAddressBookOn(true);
    // The place may have gone during the wait. Then there is nobody to show an error or a snack
    // to, and `close` must not be called for it.
    if (here.gone) return;
    if (problem) return setError(problem);
    // A note takes precedence over the count and is shown as information, not as success. Both are
    // read after the switch has finished, so they tell its outcome.
    showVelmuraSnack(here, links.note ?? linkedLine(links.addressBookLinked), {
      kind: links.note ? "info" : "success",
    });
    close();
  });

  // Both lists below share this point, as it holds for the address book and for the file alike.
  const staysHere: [IconName, Words, Words] = [
    "computer",
    ["What stays on this {0}", word],
    [
      "The link between a number and a :Handle is made and kept on this {0}, sealed. Nothing new is sent to Velmura or anyone else: lookups use the same blinded fingerprints as People I know, and a number already looked up is answered from this {0}.",
      word,
    ],
  ];
  // The two lists keep the same icons and the same order. The icon is also the React key of a
  // point, so a further point needs an icon that its list doesn't have yet.
  const points: [IconName, Words, Words][] = hasBook
    ? [
        [
          "contactPhone",
          "What you get",
          "Each :Handle whose number is in your address book gets “Message”, “Voice call” and “Video call” links on a contact card. The cards are in an address book of their own, “Velmura”, and your own cards stay as they are.",
        ],
        staysHere,
        [
          "visibility",
          "What other apps can see",
          "Any app that can read your contacts can see that these people use Velmura. Their Velmura account never appears there — only the number the contact already has.",
        ],
        [
          "toggleOff",
          "Off in one tap",
          "Turn it off any time: Velmura’s cards leave your contacts and the links kept for them are forgotten.",
        ],
      ]
    : [
        [
          "contactPhone",
          "What you get",
          [
            "Each :Handle whose number is in your address book gets “Message”, “Voice call” and “Video call” links on a contact card. The cards are kept in a file for you to import into your contacts program: {0}",
            links.file,
          ],
        ],
        staysHere,
        [
          "visibility",
          "What other apps can see",
          "Any app that can read that file or your contacts can see that these people use Velmura. Their Velmura account never appears there — only the number the contact already has.",
        ],
        [
          "toggleOff",
          "Off in one tap",
          "Turn it off any time: the file is deleted and the links kept for it are forgotten. Cards that you have imported elsewhere stay there, and their links stop working.",
        ],
      ];
  return (
    <div className={styles.sheet}>
      {points.map(([icon, title, text]) => (
        <div key={icon} className={styles.point}>
          <IconOrb name={icon} size={38} />
          <Text as="h3" {...worded(title)} />
          <Text as="p" {...worded(text)} selectable className={styles.small} />
        </div>
      ))}
      {error && (
        <Text as="p" role="alert" className={styles.error}>
          {error}
        </Text>
      )}
      <VelmuraButtonBar>
        <VelmuraButton
          label={accept.busy ? "Linking…" : "Accept"}
          busy={accept.busy}
          onPressed={accept.run}
        />
        <VelmuraButton label="Reject" kind="secondary" onPressed={accept.busy ? undefined : () => close()} />
      </VelmuraButtonBar>
    </div>
  );
}

function linkedLine(count: number): Words {
  // Zero gets a sentence of its own because the link is on even when nobody matched. A count of 1
  // has the singular, and 5 goes into the slot {0} of the plural.
  if (count === 0) return "On — none of your :Handles are in your address book yet";
  return count === 1
    ? "On — 1 :Handle linked in your contacts"
    : ["On — {0} :Handles linked in your contacts", count];
}
