/** What PowerShell runs by several names, which the older shell knows in part: by their verbs, each with its nouns. */
const ALIASES: Record<string, string> = {
  add: 'content=ac pssnapin=asnp',
  clear: 'content=clc history=clhy host=clear/cls item=cli itemproperty=clp variable=clv',
  compare: 'object=compare/diff',
  connect: 'pssession=cnsn',
  convert: 'path=cvpa',
  copy: 'item=copy/cp/cpi itemproperty=cpp',
  disable: 'psbreakpoint=dbp',
  disconnect: 'pssession=dnsn',
  enable: 'psbreakpoint=ebp',
  enter: 'pssession=etsn',
  exit: 'pssession=exsn',
  export: 'alias=epal csv=epcsv pssession=epsn',
  foreach: 'object=%/foreach',
  format: 'custom=fc hex=fhx list=fl table=ft wide=fw',
  get: `alias=gal childitem=dir/gci/ls ciminstance=gcim clipboard=gcb command=gcm computerinfo=gin
    content=cat/gc/type error=gerr history=ghy/h/history item=gi itemproperty=gp itempropertyvalue=gpv
    job=gjb location=gl/pwd member=gm module=gmo process=gps/ps psbreakpoint=gbp pscallstack=gcs
    psdrive=gdr pssession=gsn pssnapin=gsnp service=gsv timezone=gtz unique=gu variable=gv wmiobject=gwmi`,
  group: 'object=group',
  import: 'alias=ipal csv=ipcsv module=ipmo pssession=ipsn',
  invoke: `cimmethod=icim command=icm expression=iex history=ihy/r item=ii restmethod=irm
    webrequest=curl/iwr/wget wmimethod=iwmi`,
  measure: 'object=measure',
  move: 'item=mi/move/mv itemproperty=mp',
  new: `alias=nal ciminstance=ncim cimsession=ncms item=ni module=nmo psdrive=mount/ndr pssession=nsn
    pssessionconfigurationfile=npssc variable=nv`,
  out: 'gridview=ogv host=oh printer=lp',
  pop: 'location=popd',
  push: 'location=pushd',
  receive: 'job=rcjb pssession=rcsn',
  register: 'cimindicationevent=rcie',
  remove: `ciminstance=rcim cimsession=rcms item=del/erase/rd/ri/rm/rmdir itemproperty=rp job=rjb
    module=rmo psbreakpoint=rbp psdrive=rdr pssession=rsn pssnapin=rsnp variable=rv wmiobject=rwmi`,
  rename: 'item=ren/rni itemproperty=rnp',
  resolve: 'path=rvpa',
  resume: 'job=rujb',
  select: 'object=select string=sls',
  set: `alias=sal ciminstance=scim clipboard=scb content=sc item=si itemproperty=sp location=cd/chdir/sl
    psbreakpoint=sbp timezone=stz variable=set/sv wmiinstance=swmi`,
  show: 'command=shcm',
  sort: 'object=sort',
  start: 'job=sajb process=saps/start service=sasv sleep=sleep',
  stop: 'job=spjb process=kill/spps service=spsv',
  suspend: 'job=sujb',
  tee: 'object=tee',
  trace: 'command=trcm',
  wait: 'job=wjb',
  where: 'object=?/where',
  write: 'output=echo/write',
};

const SAME_NAMES = Object.entries(ALIASES).flatMap(([verb, nouns]) =>
  nouns.split(/\s+/).map((text) => {
    const [noun, aliases = ''] = text.split('=');
    return [`${verb}-${noun}`, ...aliases.split('/')];
  }),
);
const NAMES = new Map(
  [...SAME_NAMES, ['help', 'man'], ['mkdir', 'md']].flatMap((names) => names.map((name) => [name, names])),
);

/** All names of the command, in small letters. */
export function windowsNames(name: string): readonly string[] {
  return NAMES.get(name) ?? [name];
}

/** Newer versions run programs by these names. */
const ALSO_PROGRAMS = /^(curl|sc|wget)$/;

/** Not `docker-compose` and `systemd-run`, which are named alike. */
const CMDLET = /^[a-z]+-(?!(compose|run)$)[a-z]+$/;

/** The cmdlet that PowerShell surely runs by the name, if it is one. */
export function cmdletOf(name: string): string | undefined {
  const cmdlet = ALSO_PROGRAMS.test(name.toLowerCase()) ? '' : windowsNames(name.toLowerCase())[0]!;
  return CMDLET.test(cmdlet) ? cmdlet : undefined;
}
