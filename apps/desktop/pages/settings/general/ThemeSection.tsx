/*
 * Shows the themes as tiles and stores the id of the one clicked. The built-in pair comes first
 * under translated names; the user's own follow, with a divider, when there are any. The header's
 * buttons open the user's theme file and read it again, and FileContent stands between the two
 * groups for that file.
 */
import { type AppTheme, BUILTIN_THEMES, resolveTheme } from '@tovrel/shared/themes/themes.ts';
import { observer } from 'mobx-react-lite';
import { Button } from '../../shell/kit/Button.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import { InfoTooltip } from '../../shell/kit/InfoTooltip.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { FileContent } from '../FileContent.tsx';
import { ReloadButton } from '../ReloadButton.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { showFailureOf } from '../showFailureOf.ts';
import { ThemeTile } from './ThemeTile.tsx';

/** The built-in colour themes, and those of the user's file. */
export const ThemeSection = observer(function ThemeSection({ store }: SectionProps) {
  const t = store.i18n.t.settings;
  const { customThemes } = store;
  // Relies on the order of BUILTIN_THEMES, dark before light: swapped, each would carry the
  // other's name.
  const [dark, light] = BUILTIN_THEMES;
  // The mark follows the theme that resolveTheme yields, not the raw stored id, which may be
  // missing.
  const activeId = resolveTheme(store.settings?.themeId ?? '', customThemes).id;

  // Keyed by position because a custom theme's id is its name: two of one name would clash as
  // keys. Both would be marked active.
  const tiles = (themes: readonly AppTheme[]) => (
    <div className="theme-tiles">
      {themes.map((theme, index) => (
        <ThemeTile
          key={index}
          theme={theme}
          isActive={theme.id === activeId}
          onClick={() => store.setThemeId(theme.id)}
        />
      ))}
    </div>
  );

  return (
    <Section
      title={t.theme}
      actions={
        <>
          <InfoTooltip content={t.tooltips.themeCustom} position="bottom">
            <Button size="sm" onClick={() => showFailureOf(store.openCustomThemeFile())}>
              {t.openCustomThemes}
            </Button>
          </InfoTooltip>
          <InfoTooltip content={t.tooltips.themeReload} position="bottom">
            <ReloadButton
              label={t.reloadCustomThemes}
              reload={() => store.rereadFile('customThemes', store.reloadCustomThemes)}
            />
          </InfoTooltip>
        </>
      }
    >
      {tiles([
        { ...dark, name: t.darkTheme },
        { ...light, name: t.lightTheme },
      ])}
      <FileContent store={store} file="customThemes" />
      {customThemes.length > 0 && (
        <>
          <Divider>{t.themeSectionCustom}</Divider>
          {tiles(customThemes.map((scheme) => ({ id: scheme.name, name: scheme.name, terminal: scheme })))}
        </>
      )}
    </Section>
  );
});
