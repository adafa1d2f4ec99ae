/*
 * Shows panels, rows, switch tiles and cards with sample contents, in several states beside each
 * other. `Panels` holds one piece of state, for the switch whose value changes. `Cards` holds
 * none, and only reads the warning colour from the theme.
 */
import { useState } from "react";
import styles from "../kit/kit.module.css";
import { IconOrb } from "../settings/icon-orb.tsx";
import { PanelRow } from "../settings/panel-row.tsx";
import { ListPanel, PanelSection } from "../settings/panels.tsx";
import { VelmuraSwitchTile } from "../settings/switch-tile.tsx";
import { Text } from "../text/text.tsx";
import { useTheme } from "../theme/themed.tsx";
import { IconButton } from "./buttons/icon-button.tsx";
import { CardNote, GlassCard, SurfaceCard } from "./cards.tsx";
import { AccountIdCard } from "./codes/account-id-card.tsx";

/**
 * For rows and switches that should be given a handler, though nothing is to happen. Leaving the
 * handler out is a case of its own, shown by the row and the tile that have none.
 */
const nothing = () => {};

export function Panels() {
  // Drives only the first tile, which starts switched on. The tile called "Off" is given `false`
  // on every render, and the last one gets no `onChanged`.
  const [calm, setCalm] = useState(true);
  // Shared by the three tiles. It is spread first, so a prop of the same name written after it on
  // a tile would win.
  const tile = { secondary: <IconOrb name="schedule" size={42} />, contentPadding: 0 };
  return (
    <div className={styles.columns}>
      <ListPanel>
        <PanelRow
          icon="person"
          title="Account"
          subtitle="Profile picture, :Handle, recovery"
          dot
          onTap={nothing}
        />
        <PanelRow
          icon="language"
          title="Language"
          control={<IconButton icon="moreVert" label="More" onClick={nothing} />}
          onTap={nothing}
        />
        <PanelRow icon="info" title="Nothing more to see here" />
        <PanelRow icon="cancel" title="Delete everything" danger onTap={nothing} />
      </ListPanel>
      <ListPanel>
        <VelmuraSwitchTile
          {...tile}
          title="Calm mode"
          subtitle="Nothing moves by itself, and no number asks for attention"
          value={calm}
          onChanged={setCalm}
        />
        <VelmuraSwitchTile {...tile} title="Off" value={false} onChanged={nothing} />
        <VelmuraSwitchTile
          {...tile}
          title="Datenschutzfreundliche Verbindungsherstellung bei Sprachanrufen"
          subtitle="Can't be changed now"
          value
        />
        <PanelSection>
          <Text>A part that isn't a row</Text>
        </PanelSection>
      </ListPanel>
    </div>
  );
}

export function Cards() {
  // Becomes the edge of one `GlassCard`, which makes it partly transparent itself, so it is handed
  // over as the theme has it.
  const { warn } = useTheme().colors;
  return (
    <div className={styles.columns}>
      <div className={styles.column}>
        <SurfaceCard inset={14}>
          <Text>On the surface</Text>
        </SurfaceCard>
        <SurfaceCard inset={14} emphasis>
          <Text>With emphasis</Text>
        </SurfaceCard>
        <GlassCard inset={14} radius={12}>
          <Text>Throws a shadow by day</Text>
        </GlassCard>
        <GlassCard inset={14} radius={12} edge={warn} raised>
          <Text>Says by its edge what it is about</Text>
        </GlassCard>
        <CardNote text="A quiet word under the cards." />
      </div>
      <div className={styles.column}>
        <AccountIdCard
          value="velmura:7f3a9c51d2e84b60a1c7d93e5f208b46"
          caption="Your Account ID · tap to copy"
          copiedText="Account ID copied"
        />
      </div>
    </div>
  );
}
