/*
 * Shows one chat of an organisation member's archive, read only. The messages are loaded once when
 * the page opens, with a progress ring meanwhile, and then go into a list that gives each a head
 * line and a body. Media appear as a bracketed label in the body, and a photo that has both a file
 * and a key also gets a button, through which its bytes are fetched on demand.
 */
import { useEffect, useState } from "react";
import type { ForeignChat, ForeignKind, ForeignMessage } from "#platform/archives.ts";
import type { Picture } from "#records/media/picture.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { type Lang, verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { sortableWhen } from "#ui/language/time-labels.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./archive.module.css";
import type { OrgArchive } from "./org-archives.ts";

interface ArchiveChatProps {
  archive: OrgArchive;
  chat: ForeignChat;
  /** Of the member whose archive it is. */
  name: string;
}

/** The messages of one chat. */
export function OrgArchiveChatScreen({ archive, chat, name }: ArchiveChatProps) {
  const lang = useLang();
  // Undefined until the load is done. An empty chat gives an empty array, which is truthy, so it
  // shows an empty list and not the ring.
  const [messages, setMessages] = useState<ForeignMessage[]>();
  const load = useAction(async () => setMessages(await archive.messages(chat.id)));
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the page opens
  useEffect(() => void load.run(), []);
  // The writer's own name comes first if the archive has one. Failing that, a message of the
  // member's own gets `name`, and any other gets the chat's title, which in a chat of two is the
  // other person.
  return (
    <SettingsFrame title={verbatim(chat.title)}>
      {!messages && load.busy && (
        <div className={styles.reading}>
          <ProgressRing size={28} label="Loading…" />
        </div>
      )}
      {messages && (
        <div data-testid="org-archive-msgs">
          <RowsInSight name="Messages" items={messages} keyOf={({ id }) => id}>
            {(message, tabIndex) => (
              <article
                className={styles.message}
                tabIndex={tabIndex}
                data-testid={`org-archive-msg-${message.id}`}
              >
                <p className={styles.from}>
                  {/* Apart, or a name that is written from right to left would turn the date round. */}
                  <Text verbatim dir="auto">
                    {message.writer ?? (message.mine ? name : chat.title)}
                  </Text>
                  <Text verbatim>{headOf(message, lang)}</Text>
                </p>
                <Text as="p" verbatim className={styles.body}>
                  {bodyOf(message, lang)}
                </Text>
                {message.kind === "photo" && message.file && message.mediaKey && (
                  <OrgArchivePhoto load={() => archive.photo(message)} id={message.id} />
                )}
              </article>
            )}
          </RowsInSight>
        </div>
      )}
    </SettingsFrame>
  );
}

/**
 * `load` gives undefined when the photo can't be had, which the button turns into an offer to try
 * again.
 */
interface PhotoProps {
  load: () => Promise<Picture | undefined>;
  id: string;
}

/** Fetches a photo only when it is asked for. */
function OrgArchivePhoto({ load, id }: PhotoProps) {
  const [bytes, setBytes] = useState<Picture>();
  const [failed, setFailed] = useState(false);
  // Sets `failed` anew on each try, so a later success clears an earlier failure. Bytes that
  // arrive but can't be drawn are another case: `BytesPicture` then shows its `broken` text, and
  // the button doesn't come back.
  const show = useAction(async () => {
    const found = await load();
    setBytes(found);
    setFailed(!found);
  });
  return (
    <div className={styles.photo} data-testid={`org-archive-photo-${id}`}>
      {bytes ? (
        <div className={styles.picture}>
          <BytesPicture
            bytes={bytes}
            fit="contain"
            broken={<Text as="p">This photo could not be opened.</Text>}
            testId="org-archive-photo-image"
          />
        </div>
      ) : (
        <VelmuraButton
          kind="secondary"
          icon="image"
          label={failed ? "This photo could not be opened. Try again" : "Show the photo"}
          busy={show.busy}
          onPressed={show.run}
          testId="org-archive-photo-show"
        />
      )}
    </div>
  );
}

/** What follows the sender's name. */
function headOf({ deleted, edited, time }: ForeignMessage, lang: Lang): string {
  // Flags that aren't set drop out in the filter. A message that was edited and deleted ends in "
  // · edited, deleted"; with neither, `changes` is empty and its separator is left out too.
  const changes = [edited && lang.tx("edited"), deleted && lang.tx("deleted")].filter(Boolean).join(", ");
  return ` · ${sortableWhen(time)}${changes && ` · ${changes}`}`;
}

/**
 * As a full `Record`, it makes the type checker ask for a label when a kind is added. The words
 * are English keys that `lang.tx` translates in `bodyOf`.
 */
const labels: Record<ForeignKind, string> = {
  photo: "Photo",
  video: "Video",
  voice: "Voice note",
  file: "File",
};

/**
 * A file named "plan.pdf" with the text "Here" gives "[File: plan.pdf] Here", a photo without name
 * or text "[Photo]", and a message without a kind just its text. The file name loses its direction
 * marks, which could otherwise reorder the bracket and the text around it.
 */
function bodyOf({ kind, mediaName, text }: ForeignMessage, lang: Lang): string {
  const label = kind && lang.tx(labels[kind]);
  return [label && `[${mediaName ? `${label}: ${withoutBidi(mediaName)}` : label}]`, text]
    .filter(Boolean)
    .join(" ");
}
