# The hooks of PowerShell, in words that Windows PowerShell 5.1 knows. They travel on a command line, of which cmd.exe takes
# 8191 letters, and encoding makes nearly three of each letter here. What is left of them below has short names for that: "r"
# is the line editor, and "t" whether the prompt has been told. Other users may read command lines, so the shell draws its
# number itself.
& {
  $global:__korvash = $k = @{
    id = Get-Random 999999999999999; n = 0; r = 'Microsoft.PowerShell.PSConsoleReadLine' -as [type]
  }
  # By which the line editor reads its keys. It is not public, but has always been there.
  if ($k.r) { $k.key = $k.r.GetMethod('ReadKey', 'NonPublic,Static', $null, @(), $null) }

  # Past the host, which would write it into a transcript.
  $k.say = { [Console]::Write("$([char]27)]1337;korvash_$($args[0]);s=$($k.id);n=$($k.n);$($args[1])$([char]7)") }

  # Reports a prompt once. Its directory goes ahead, in parts, since Windows 10 drops a report of more than 256 letters.
  $k.tell = {
    if ($k.t) { return }
    $k.t = $function:PSConsoleHostReadLine
    if (!$k.t) { $k.n++ }
    $to64 = { [Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($args[0])) }
    $text = ''
    if (!$k.at) { $text = "home_b64=$(& $to64 $HOME);" }
    if ($k.at -ne $PWD.Path) { $k.at = $PWD.Path; $text += "cwd_b64=$(& $to64 $k.at)" }
    for ($i = 0; $i -lt $text.Length; $i += 150) { & $k.say path $text.Substring($i, [Math]::Min(150, $text.Length - $i)) }
    & $k.say precmd "ec=$($args[0]);k=$(+($k.t -and $k.key));l=powershell"
  }

  # What the next command finds. Prompts leave errors and exit codes of their own.
  $k.mark = { $k.e = $Error[0]; $k.c = $LASTEXITCODE }

  # A program sets a new exit code, also when that is the same number. Where its error output is redirected, Windows
  # PowerShell takes each line of that for an error.
  function global:__korvash_prompt {
    $ok = $?
    Set-StrictMode -Off
    $k = $__korvash
    $e = $Error[0]
    $c = $LASTEXITCODE
    $ran = if ($e -ne $k.e) { $e.FullyQualifiedErrorId -like 'NativeCommandError*' } else { $c -and ![object]::ReferenceEquals($c, $k.c) }
    & $k.tell $(if ($ok) { 0 } elseif ($ran) { $c } else { 1 })
    if (!$ok) { Write-Error x -ErrorAction Ignore }
    $text = & { [CmdletBinding()]param() & $function:prompt } -InformationVariable shown
    $k.rows = "$shown$text".Split("`n").Length + $shown.Where{ !$_.MessageData.NoNewLine }.Count
    & $k.mark
    $text
  }

  # The line keys tell whether something stands on the line. Behind "l" follows a command, which only an empty line takes.
  $k.keys = {
    param($key)
    Set-StrictMode -Off
    $k = $__korvash
    $r = $k.r
    $line = $at = $e = $null
    $text = ''
    $runs = $key.KeyChar -eq 'l'
    while ($runs -and ($c = $k.key.Invoke($null, @()).KeyChar) -ne '~') { $text += $c }
    $r::GetBufferState([ref]$line, [ref]$at)
    $begun = +!!"$line".Trim()
    & $k.say line "h=$begun"
    if (!$runs -or $begun) { return }
    if ($line) { $r::Delete(0, $line.Length) }
    $text = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($text))
    $null = [Management.Automation.Language.Parser]::ParseInput($text, [ref]$null, [ref]$e)
    # The editor would wait for the rest of a line, and errors in reading one leave no exit code.
    if ($e) { $text = "iex '$($text -replace "['‘-‛]", '$0$0')'" }
    $r::Insert($text)
    $r::AcceptLine()
  }

  # Start files may have taken the keys away.
  function global:__korvash_read {
    Set-StrictMode -Off
    $k = $__korvash
    & $k.tell
    . $k.hook
    if ($k.key) {
      $keys = 'F12,h', 'F12,l'
      # While a program runs, a Unix terminal makes a line feed of Enter. The editor takes that for Ctrl+Enter, which ends no
      # line: the next one would join it, or run before it in the edit mode of Windows. Other meanings are somebody's own.
      $free = $IsWindows -eq $false -and (Get-PSReadLineKeyHandler Ctrl+Enter).Function -in $null, 'InsertLineAbove'
      Set-PSReadLineKeyHandler $keys -ScriptBlock $k.keys
      if ($free) { Set-PSReadLineKeyHandler Ctrl+Enter AcceptLine }
      if ($k.r::GetOptions().EditMode -eq 'Vi') {
        Set-PSReadLineKeyHandler $keys -ScriptBlock $k.keys -ViMode Command
        if ($free) { Set-PSReadLineKeyHandler Ctrl+Enter ViAcceptLine -ViMode Command }
      }
    }
    & $k.say edit "r=$($k.rows)"
    $line = & $function:PSConsoleHostReadLine
    $k.t = 0
    if ($line.Trim()) {
      $k.n++
      & $k.say preexec
    }
    & $k.mark
    $line
  }

  # The host takes an alias before the function of that name, which start files may set at any time. Private, it is hidden
  # from modules that set a prompt where nobody else has. A debugger prompts in a scope of its own.
  $k.hook = { Set-Alias prompt __korvash_prompt -Scope 1 -Option Private -Force }
  . $k.hook
  Set-Alias PSConsoleHostReadLine __korvash_read -Scope Global
}
