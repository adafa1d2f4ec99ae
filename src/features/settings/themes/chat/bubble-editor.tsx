/*
 * Lets the user recolour one side's chat bubbles. A row shows the side's present colours and opens
 * a sheet, which holds a preview, a row for the bubble itself, one for each part, a shadow switch
 * and a button that returns the side to automatic colours. The sheet and its part rows each read
 * the stored skin through `useChatSkin` and write to it through the same hook, so no draft is
 * passed between them. What a part would be without a choice is worked out by running `themeOf` on
 * the palette and a skin.
 */
import type { PageProps } from "#core/pages.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import {
  type BubblePart,
  type BubbleSide,
  bubbleParts,
  withAutomaticParts,
  withChoices,
  withPart,
  withShadow,
} from "#ui/theme/chat-skin.ts";
import { css, markContrast, textContrast } from "#ui/theme/colour.ts";
import { themeOf } from "#ui/theme/theme.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import { poorContrast } from "../colours/readability.ts";
import { SwatchRow } from "../colours/swatch-row.tsx";
import { EditorSwitch, SheetColumn } from "../editor-parts.tsx";
import { useChatSkin } from "../use-skins.ts";
import styles from "./bubble-editor.module.css";
import { BubblePreview } from "./chat-previews.tsx";

/**
 * `fill` is the palette key of the side's own bubble colour, which the "Bubble" row offers as the
 * theme's colour. `as const` keeps it a literal, so that it can index the palette.
 */
const sides = {
  sent: { title: "Sent message", icon: "callMade", fill: "outBubble" },
  received: { title: "Received message", icon: "callReceived", fill: "inBubble" },
} as const;

/** `least` is the contrast that a part needs with its bubble. */
const partRows: Record<BubblePart, { label: string; icon: IconName; least?: number; hint?: string }> = {
  text: { label: "Message text", icon: "formatColorText", least: textContrast },
  time: { label: "Time and ticks", icon: "doneAll", least: markContrast },
  name: { label: ":Handle name", icon: "badge", least: markContrast },
  quote: { label: "Reply background", icon: "reply" },
  quoteBar: { label: "Reply bar", icon: "formatQuote" },
  card: { label: "Cards: voice notes, payments", icon: "graphicEq" },
  border: { label: "Bubble border", icon: "borderColor", hint: "No border" },
};

/** Opens the editor of one side's bubbles. */
export function BubbleRow({ side }: { side: BubbleSide }) {
  const here = usePlace();
  // These are the colours in force, so the "Aa" chip shows the user's choices as well as the
  // theme's.
  const { fill, text } = useTheme()[side].ink;
  const { title, icon } = sides[side];
  return (
    <PanelRow
      icon={icon}
      title={title}
      subtitle="Bubble, text, time, :Handle name and reply"
      trailing={
        <Text className={styles.chip} style={{ background: css(fill), color: css(text) }} aria-hidden>
          Aa
        </Text>
      }
      onTap={() => showVelmuraSheet(here, BubbleEditor, { side }, { title })}
      testId={`bubble-row-${side}`}
    />
  );
}

/** Each change is stored at once, so closing it in any way keeps them all. */
function BubbleEditor({ side, close }: { side: BubbleSide } & PageProps) {
  // The sheet is opened with the side alone and reads the skin here. Every change is given as a
  // function of the skin at that time, not built from the `skin` of this render.
  const [skin, change] = useChatSkin();
  const { palette } = useTheme().tokens;
  // The switch shows the shadow that results from theme and skin together, so it has a value even
  // while the user has chosen none.
  const { shadow } = themeOf(palette, skin)[side].ink;
  // Only undefined means no choice. A shadow that was switched off is a choice too, and reads
  // "Your choice · off"; a test for truth would credit it to the theme.
  const whose = skin[`${side}Shadow`] === undefined ? "The theme's own" : "Your choice";
  return (
    <SheetColumn>
      <div className={styles.preview}>
        <BubblePreview side={side} />
      </div>
      <ListPanel>
        <SwatchRow
          label="Bubble"
          icon="chatBubble"
          code={skin[side]}
          themeColour={palette[sides[side].fill]}
          onPick={(code) => change((now) => withChoices(now, { [side]: code }))}
        />
        {bubbleParts.map((part) => (
          <PartRow key={part} side={side} part={part} />
        ))}
        <EditorSwitch
          icon="layers"
          title="Bubble shadow"
          subtitle={`${whose} · ${shadow ? "on" : "off"}`}
          value={shadow}
          onChanged={(on) => change((now) => withShadow(now, side, on))}
          testId={`bubble-shadow-${side}`}
        />
      </ListPanel>
      <div className={styles.actions}>
        <VelmuraButtonBar>
          <VelmuraButton label="Done" onPressed={() => close()} testId="bubble-editor-done" />
          <VelmuraButton
            kind="secondary"
            label="Automatic colours for this bubble"
            onPressed={() => change((now) => withAutomaticParts(now, side))}
            testId="bubble-editor-auto"
          />
        </VelmuraButtonBar>
      </div>
    </SheetColumn>
  );
}

function PartRow({ side, part }: { side: BubbleSide; part: BubblePart }) {
  const [skin, change] = useChatSkin();
  const { palette } = useTheme().tokens;
  // A part without its own hint gets this one. The border has its own, as its automatic state is
  // to have none.
  const { label, icon, least, hint = "Automatic · always readable" } = partRows[part];
  // Undefined here means that the part is automatic.
  const code = skin[`${side}Parts`].get(part);
  // Only this part's choice is taken out, while the bubble's colour and the other parts stay as
  // chosen. That gives the colour the part would fall back to on the present bubble, not on the
  // theme's.
  const automatic = themeOf(palette, withPart(skin, side, part, undefined))[side].ink;
  // Parts without a `least`, such as the reply bar, are never checked. For the others, were
  // `least` 4.5 and the contrast 3.24, this would be "3.2" and the row would warn with "(3.2:1)".
  const poor = least === undefined ? undefined : poorContrast(code, automatic.fill, least);
  // Where the theme gives the part no colour, the bubble's fill stands in, since the swatch row
  // must have a colour to show.
  return (
    <SwatchRow
      label={label}
      icon={icon}
      hint={hint}
      code={code}
      themeColour={automatic[part] ?? automatic.fill}
      warning={poor && ["Hard to read on this bubble ({0}:1)", poor]}
      onPick={(picked) => change((now) => withPart(now, side, part, picked))}
    />
  );
}
