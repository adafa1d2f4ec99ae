/*
 * Shows a sheet that collects one caption, and for media a view-once choice, then hands both back
 * through close. The typed text and the switch are local state, while the caller supplies the
 * count, preview and warning. Send trims the text and passes it through thinkTwice before closing
 * with a result. Cancel and the abort signal close it with none, so an empty caption is still an
 * answer and differs from leaving.
 */
import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { tooLong } from "#features/messaging/sending/unsent-texts.ts";
import { fitsEnvelope } from "#features/messaging/sending/wire-body.ts";
import type { Picture } from "#records/media/picture.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { thinkTwice } from "#ui/over/dialogs/think-twice.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import styles from "./caption-sheet.module.css";

export interface CaptionSheetProps {
  count: number;
  /** For photos and videos that can be sent view-once: it shows the switch. */
  media?: boolean;
  /**
   * Matters only without a preview, where it picks the camera icon over the paper clip.
   */
  isVideo?: boolean;
  preview?: Picture | undefined;
  /** How the switch stands at first. */
  viewOnce: boolean;
  /**
   * Shown as an alert above the buttons; undefined or an empty text shows nothing.
   */
  warning: string | undefined;
  /** Closes the sheet. */
  until: AbortSignal;
}

export interface Captioned {
  caption: string;
  /**
   * Without the switch on show, this comes back just as the caller passed it in.
   */
  viewOnce: boolean;
}

/** Asks for one caption for all that was chosen together. */
export function CaptionSheet(props: CaptionSheetProps & PageProps<Captioned>) {
  const { close, count, isVideo, media, preview, until, warning } = props;
  const [text, setText] = useState("");
  // The prop only seeds this state, so a later change of the prop doesn't move the switch.
  const [viewOnce, setViewOnce] = useState(props.viewOnce);
  const here = usePlace();
  // Spaces alone don't count as a change, as they would be trimmed away on Send.
  useChangedForm(text.trim() !== "");
  const submit = useAction(async () => {
    const caption = text.trim();
    // The sheet stays open with its text when thinkTwice doesn't agree, so the user can edit and
    // send again.
    if (await thinkTwice(here, caption, "caption")) close({ caption, viewOnce });
  });
  // One value governs three things: when the text doesn't fit, the button has no handler, Enter
  // does nothing and the field shows the problem. The untrimmed text is measured, so trailing
  // spaces count here although they aren't sent.
  const send = fitsEnvelope(text) ? submit.run : undefined;

  // A signal that has already aborted fires no further event, so it is checked by hand before
  // listening. The cleanup keeps an old listener from closing the sheet after it is gone or its
  // props have changed.
  useEffect(() => {
    const leave = () => close();
    if (until.aborted) leave();
    until.addEventListener("abort", leave);
    return () => until.removeEventListener("abort", leave);
  }, [until, close]);

  return (
    <div className={styles.sheet}>
      <div className={styles.top}>
        {preview ? (
          <span className={styles.preview}>
            <BytesPicture
              bytes={preview}
              broken={<IconOrb name="image" size={56} />}
              testId="caption-preview"
            />
          </span>
        ) : (
          <IconOrb name={isVideo ? "videocam" : "attachFile"} size={56} />
        )}
        <div>
          <Text as="h2">Add a caption</Text>
          <Text as="p" slots={[count]}>
            {count === 1
              ? "Optional — it sends with the item."
              : "Optional — the same caption goes on all {0} items."}
          </Text>
        </div>
      </div>
      <div className={styles.writing}>
        <TextField
          name="Caption"
          hint="Caption"
          value={text}
          onChange={setText}
          onEnter={() => send?.()}
          maxLines={4}
          capitalization="sentences"
          problem={send ? undefined : tooLong}
          className={styles.field}
          autofocus
        />
        {media && <ViewOnceSwitch on={viewOnce} onTap={() => setViewOnce(!viewOnce)} />}
      </div>
      {warning && (
        <p className={styles.warning} role="alert">
          <Icon name="warning" size={18} />
          <Text>{warning}</Text>
        </p>
      )}
      <VelmuraButtonBar>
        <VelmuraButton label="Send" icon="send" onPressed={send} />
        <VelmuraButton label="Cancel" kind="secondary" onPressed={() => close()} />
      </VelmuraButtonBar>
    </div>
  );
}

function ViewOnceSwitch({ on, onTap }: { on: boolean; onTap: () => void }) {
  return (
    <TipButton
      label={on ? "View once: on" : "View once"}
      className={on ? `${styles.once} ${styles.on}` : styles.once}
      data-testid="caption-view-once"
      onClick={onTap}
    >
      {on ? (
        <span data-testid="caption-view-once-on">
          <Icon name="localFireDepartment" />
        </span>
      ) : (
        <GradientIcon name="localFireDepartmentOutlined" />
      )}
    </TipButton>
  );
}
