import { formatter, type Texts } from './bilingual.ts';

/** The sentences. Names of figures stay as the machines' own tools write them. */
export const monitor = {
  noConnections: ['No active connections', '没有活动的连接'],
  off: ['Monitoring off — click to collect', '监控已关闭 — 点击开始采集'],
  start: ['Start collecting', '开始采集'],
  offHint: [
    'The panel is empty because collection is paused for this host. Use the toggle in the tab bar to start CPU, memory, and disk stats.',
    '此主机的采集已暂停，因此面板为空。使用 Tab 栏中的开关即可开始采集 CPU、内存和磁盘数据。',
  ],
  pause: ['Pause monitoring', '暂停监控'],
  resume: ['Resume monitoring', '恢复监控'],
  noMetrics: formatter(
    (name: string) => `No metrics yet for ${name}`,
    (name) => `尚无 ${name} 的指标`,
  ),
  noMetricsHint: [
    'Collection is on, but no snapshot has arrived. Wait a few seconds, confirm the tab is ready, or toggle monitoring off and on. If this stays empty, the collector is not publishing to this window.',
    '采集已开启，但尚未收到数据。请稍等几秒，确认此 Tab 已就绪，或将监控关闭后重新打开。如果一直为空，说明采集器没有向此窗口发送数据。',
  ],
  noCpu: ['No CPU data.', '没有 CPU 数据。'],
  noMemory: ['No memory data.', '没有内存数据。'],
  noDisk: ['No disk data', '没有磁盘数据'],
  noInterfaces: ['No interface data.', '没有网络接口数据。'],
  visible: formatter(
    (shown: number, total: number) => `VISIBLE ${shown} / ${total}`,
    (shown, total) => `显示 ${shown} / ${total}`,
  ),
  rows: formatter(
    (count: number) => `${count} rows`,
    (count) => `${count} 行`,
  ),
  open: ['Open', '查看'],
  close: ['Close', '收起'],
  detail: ['detail', '详情'],
  closeDetail: ['CLOSE DETAIL', '关闭详情'],
  sections: {
    'cpu-cores': {
      title: ['CPU CORES', 'CPU 核心'],
      subtitle: ['Per-core usage map', '各核心使用率'],
      items: ['cpu cores', 'CPU 核心'],
      empty: ['Per-core data is unavailable for this target.', '此目标没有各核心的数据。'],
    },
    'cpu-processes': {
      title: ['CPU TOP', 'CPU 占用最高'],
      subtitle: ['Sorted by CPU pressure', '按 CPU 占用排序'],
      items: ['processes', '进程'],
      empty: ['No process data.', '没有进程数据。'],
    },
    'memory-processes': {
      title: ['MEMORY TOP', '内存占用最高'],
      subtitle: ['Sorted by resident memory', '按常驻内存排序'],
      items: ['processes', '进程'],
      empty: ['No process memory data.', '没有进程内存数据。'],
    },
    'network-interfaces': {
      title: ['NETWORK IFACES', '网络接口'],
      subtitle: ['Traffic split by interface', '各接口的流量'],
      items: ['interfaces', '接口'],
      empty: ['No interface throughput data.', '没有接口流量数据。'],
    },
    'network-sockets': {
      title: ['SOCKET HOTSPOTS', '连接热点'],
      subtitle: ['Connection fan-out by process', '各进程的连接分布'],
      items: ['sockets', '连接'],
      empty: ['No socket data.', '没有连接数据。'],
    },
    'storage-disks': {
      title: ['STORAGE', '存储'],
      subtitle: ['Sorted by usage pressure', '按使用率排序'],
      items: ['disks', '磁盘'],
      empty: ['No disk data.', '没有磁盘数据。'],
    },
    'gpu-devices': {
      title: ['GPU', 'GPU'],
      subtitle: ['Accelerator load and memory', '加速器负载与显存'],
      items: ['gpus', 'GPU'],
      empty: ['No GPU data.', '没有 GPU 数据。'],
    },
  },
} satisfies Texts;
