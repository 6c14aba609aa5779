/*
 * Lists the tools of the agent by source, namely MCP servers, built-in tools and plugins, and
 * warns when there are more than the limit. Everything is read from the store on each render and
 * this component keeps no state, so a row changes when the store does. Switches and reload buttons
 * call the store, and the helpers work out which switch governs a built-in tool and what a
 * server's dot should say.
 */
import type { BuiltInToolStatus } from '@tovrel/shared/settings/agentSettingResult.ts';
import type { McpServerStatus } from '@tovrel/shared/tools/mcpServers.ts';
import { resolveBuiltInToolCapabilityName } from '@tovrel/shared/tools/toolCapabilities.ts';
import { MAX_OFFERED_TOOLS } from '@tovrel/shared/tools/toolLimit.ts';
import { observer } from 'mobx-react-lite';
import { Fragment } from 'react';
import { Button } from '../shell/kit/Button.tsx';
import { Card } from '../shell/kit/Card.tsx';
import { Divider } from '../shell/kit/Divider.tsx';
import { InfoTooltip } from '../shell/kit/InfoTooltip.tsx';
import { Notice } from '../shell/kit/Notice.tsx';
import { Section } from '../shell/kit/Section.tsx';
import { FileContent } from './FileContent.tsx';
import { ListCard } from './ListCard.tsx';
import { ReloadButton } from './ReloadButton.tsx';
import type { SectionProps } from './SectionProps.ts';
import { SwitchedRow } from './SwitchedRow.tsx';
import { showFailureOf } from './showFailureOf.ts';
import './ToolsSection.css';

/**
 * Has no entry for "disabled", so that status has to be replaced before the lookup.
 */
const SERVER_TONES = { connected: 'success', error: 'danger', connecting: 'accent' } as const;

/** Every source of the agent's tools. A switch moves when the host has answered. */
export const ToolsSection = observer(function ToolsSection({ store }: SectionProps) {
  const t = store.i18n.t.settings;
  // A tool without the flag counts as not experimental. Together the two lists hold each built-in
  // tool once.
  const builtInTools = store.builtInTools.filter(({ experimental }) => !experimental);
  const experimentalBuiltInTools = store.builtInTools.filter(({ experimental }) => experimental);

  // A server that is switched on and still reads "disabled" has not had its turn yet.
  const serverState = (status: McpServerStatus) => {
    // A server that is switched off gets "connecting" here as well, but its row never shows it:
    // SwitchedRow uses the state only while the row is enabled, and draws a hollow dot otherwise.
    const state = status === 'disabled' ? 'connecting' : status;
    return { tone: SERVER_TONES[state], label: t.mcpStates[state] };
  };
  // A tool that follows the switch of another row shows that row's state, and no switch of its own.
  const switchOf = (tool: BuiltInToolStatus) => {
    const capability = resolveBuiltInToolCapabilityName(tool.name);
    // Falls back to the tool itself when no row has the capability's name, so such a tool keeps
    // its own switch.
    return store.builtInTools.find((other) => other.name === capability) ?? tool;
  };
  const builtInRow = (tool: BuiltInToolStatus) => {
    const { name, description } = tool;
    // This is the name of the governing row. If tool B follows A and A is off, B's row reads off
    // and gets no onChange, which leaves it without a switch; A's own row finds itself and keeps
    // one.
    const { enabled, name: capability } = switchOf(tool);
    return (
      <SwitchedRow
        key={name}
        name={name}
        detail={description}
        enabled={enabled}
        onChange={capability === name ? (on) => store.setBuiltInToolEnabled(name, on) : undefined}
      />
    );
  };

  // Built-in tools count by the switch that governs them, experimental ones included, and plugin
  // tools by the length of their list. A server whose number of tools is not known adds 0: 20
  // built-in, 5 from plugins and two servers with 12 and an unknown number make 37.
  const offered =
    store.builtInTools.filter((tool) => switchOf(tool).enabled).length +
    store.pluginTools.length +
    store.mcpTools.reduce((sum, { toolCount = 0 }) => sum + toolCount, 0);

  // The warning appears above the limit, not at it. The server list sits inside FileContent, so it
  // disappears while its file is unreadable, unless the former content is still in force. Plugin
  // rows get no onChange and so show a state without a switch; their key joins plugin and tool
  // name, since two plugins may use the same tool name. The experimental block is left out when
  // empty, whereas the other lists say that they have nothing.
  return (
    <Section title={t.tools} help={t.tooltips.mcpConfig}>
      {offered > MAX_OFFERED_TOOLS && (
        <Notice tone="warning">{t.tooManyTools(offered, MAX_OFFERED_TOOLS)}</Notice>
      )}
      <Divider
        actions={
          <>
            <InfoTooltip content={t.tooltips.mcpConfig} position="bottom">
              <Button size="sm" onClick={() => showFailureOf(store.openMcpConfig())}>
                {t.editMcpConfig}
              </Button>
            </InfoTooltip>
            <ReloadButton
              label={t.reloadMcpTools}
              reload={() => store.rereadFile('mcpServers', store.reloadMcpTools)}
            />
          </>
        }
      >
        {t.mcpConfig}
      </Divider>
      <FileContent store={store} file="mcpServers">
        <ListCard empty={t.noMcpTools}>
          {store.mcpTools.map(({ name, enabled, status, error, toolCount }) => (
            <Fragment key={name}>
              <SwitchedRow
                name={name}
                detail={toolCount === undefined ? t.toolsUnknown : `${toolCount} ${t.toolsCount}`}
                enabled={enabled}
                state={serverState(status)}
                onChange={(on) => store.setMcpToolEnabled(name, on)}
              />
              {error && (
                <Notice tone="danger" className="mcp-error">
                  {error}
                </Notice>
              )}
            </Fragment>
          ))}
        </ListCard>
      </FileContent>

      <Divider>{t.builtInTools}</Divider>
      <ListCard empty={t.noBuiltInTools}>{builtInTools.map(builtInRow)}</ListCard>
      {experimentalBuiltInTools.length > 0 && (
        <>
          <Divider>{t.experimentalTools}</Divider>
          <Card>{experimentalBuiltInTools.map(builtInRow)}</Card>
        </>
      )}

      <Divider actions={<ReloadButton label={t.reloadPluginTools} reload={store.reloadPluginTools} />}>
        {t.pluginTools}
      </Divider>
      <ListCard empty={t.noPluginTools}>
        {store.pluginTools.map(({ plugin, name, description, enabled }) => (
          <SwitchedRow
            key={`${plugin}:${name}`}
            name={name}
            detail={`${plugin} · ${description}`}
            enabled={enabled}
          />
        ))}
      </ListCard>
    </Section>
  );
});
