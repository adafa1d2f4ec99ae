/*
 * Lets the user give each kind of card on the Data tab a colour, with a sample of the cards on
 * top. The rows and the samples both read the same card preferences, so a pick needs no passing
 * between them to show in the sample. Picks and the reset are written through `attempt`, which is
 * given the place they were made from. Rows and samples both follow the list of kinds, so they
 * stay in the same order.
 */
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import { CardTint, useTheme } from "#ui/theme/themed.tsx";
import { type DataCardKind, dataCardKinds } from "../card-prefs.ts";
import { SwatchRow } from "./colours/swatch-row.tsx";
import styles from "./data-cards-screen.module.css";
import { PreviewFrame, ResetButton } from "./editor-parts.tsx";

/** The row of each kind, and what its sample says. */
const cards: Record<DataCardKind, { label: string; icon: IconName; title: string; line: string }> = {
  voice: { label: "Voice cards", icon: "mic", title: "Voice note", line: "0:42 · 84 KB" },
  pings: { label: "Pings cards", icon: "notificationsActive", title: "Ping", line: "Tomorrow · 9:00 AM" },
  links: { label: "Links cards", icon: "link", title: "example.org/courts", line: "Sent to :Saved" },
};

/** A colour for each kind of card on the Data tab. */
export function DataCardsThemeScreen() {
  const here = usePlace();
  const { cardPrefs } = here.app;
  // Holds an entry just for the kinds that the user has coloured; for another kind the lookup
  // below gives undefined, and its row has the theme's colour alone to go by.
  const colours = useApp(() => cardPrefs.colours);
  // The theme has one surface colour for cards, so the rows share it as the colour they would go
  // back to.
  const { surface } = useTheme().tokens;
  return (
    <SettingsFrame title="Data tab cards">
      <DataCardsPreview />
      <ListPanel>
        {dataCardKinds.map((kind) => (
          <SwatchRow
            key={kind}
            label={cards[kind].label}
            icon={cards[kind].icon}
            code={colours.get(kind)}
            themeColour={surface}
            onPick={(code) => attempt(here, () => cardPrefs.setColour(kind, code))}
            testId={`data-card-colour-${kind}`}
          />
        ))}
      </ListPanel>
      <ResetButton
        label="Back to the theme's own"
        onPressed={() => attempt(here, () => cardPrefs.resetColours())}
        testId="data-cards-reset"
      />
    </SettingsFrame>
  );
}

function DataCardsPreview() {
  return (
    <PreviewFrame className={styles.cards} testId="data-cards-preview">
      {dataCardKinds.map((kind) => (
        <SampleCard key={kind} kind={kind} />
      ))}
    </PreviewFrame>
  );
}

function SampleCard({ kind }: { kind: DataCardKind }) {
  // Asks for the colour to draw with, where the rows above work with the stored code.
  const tint = useApp(({ cardPrefs }) => cardPrefs.colour(kind));
  // The texts are fixed samples, so the preview looks the same whether or not the user has any
  // such cards.
  const { icon, title, line } = cards[kind];
  // The tint is given twice: to the card as its own colour, and to the CardTint around it for what
  // is drawn within.
  return (
    <CardTint tint={tint}>
      <SurfaceCard inset="10px 14px" color={tint} testId={`data-card-preview-${kind}`}>
        <div className={styles.card}>
          <GradientIcon name={icon} size={22} />
          <div>
            <Text className={styles.title} maxLines={1}>
              {title}
            </Text>
            <Text className={styles.line} maxLines={1}>
              {line}
            </Text>
          </div>
        </div>
      </SurfaceCard>
    </CardTint>
  );
}
