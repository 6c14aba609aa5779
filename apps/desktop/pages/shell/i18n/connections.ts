import type { Texts } from './bilingual.ts';

export const connections = {
  title: ['Connections', '连接'],
  ssh: ['SSH', 'SSH 连接'],
  winrm: ['WinRM', 'WinRM'],
  serial: ['Serial', '串口'],
  groups: ['Groups', '分组'],
  scripts: ['Scripts', '脚本'],
  scheduledTasks: ['Scheduled Tasks', '定时任务'],
  templates: ['Templates', '模板'],
  playbooks: ['Playbooks', '运维剧本'],
  triggers: ['Triggers', '触发器'],
  proxy: ['Proxy', '代理'],
  tunnels: ['Tunnels', '隧道'],
  manage: ['Manage Connections...', '管理连接…'],
  type: ['Type', '类型'],
  username: ['Username', '用户名'],
  targetHost: ['Target Host', '目标主机'],
  targetPort: ['Target Port', '目标端口'],
  jumpHost: ['Jump Host', '跳板机'],
} satisfies Texts;
