# Our hooks into the packager's installer and uninstaller.

!define INSTALLER_QUIT_FLAG "--tovu-installer-quit"
# Thirty seconds: far beyond the application's own shutdown deadline, even on a busy machine.
!define /ifndef QUIT_CHECKS 60
!define /ifndef QUIT_CHECK_INTERVAL_MS 500

# An assisted installer shows its "installing" text nowhere by itself. This hook comes right before the
# progress page, so the text (see assistedMessages.yml) becomes that page's subtitle.
!macro customPageAfterChangeDir
  !define MUI_PAGE_HEADER_SUBTEXT "$(installing)"
!macroend

# Runs before any installed file is replaced or removed. The packager's own check ends the application
# outright, which would cut off a running agent and look like a crash at the next start. We ask first.
!macro customCheckAppRunning
  !insertmacro IS_POWERSHELL_AVAILABLE
  # FIND_PROCESS answers 0 when a process of that name runs.
  !insertmacro FIND_PROCESS "${APP_EXECUTABLE_FILENAME}" $R0

  ${If} $R0 == 0
    DetailPrint "$(appClosing)"
    # A second instance hands the flag to the running one, and exits at once. Only the running one's own file is
    # sure to exist: it may be a portable copy, or the user has chosen another folder.
    ${If} $IsPowerShellAvailable == 0
      !insertmacro EXEC_ON_PROCESSES "${APP_EXECUTABLE_FILENAME}" \
        "$$found | Select -Unique -Expand ExecutablePath | % { & $$_ ${INSTALLER_QUIT_FLAG} | Out-Null }"
      Pop $R1
    ${Else}
      ExecWait '"$INSTDIR\${APP_EXECUTABLE_FILENAME}" ${INSTALLER_QUIT_FLAG}'
      # A missing file is no failure of ours.
      ClearErrors
    ${EndIf}

    ${For} $R1 1 ${QUIT_CHECKS}
      Sleep ${QUIT_CHECK_INTERVAL_MS}
      !insertmacro FIND_PROCESS "${APP_EXECUTABLE_FILENAME}" $R0
      ${IfThen} $R0 != 0 ${|} ${ExitFor} ${|}
    ${Next}
  ${EndIf}

  ${If} $R0 == 0
    # KILL_PROCESS spares the process in $pid, which the packager declares only for its own check.
    Var /GLOBAL pid
    System::Call "kernel32::GetCurrentProcessId() i .s"
    Pop $pid

    # Each pause lets Windows close the files that the ended processes held.
    !insertmacro KILL_PROCESS "${APP_EXECUTABLE_FILENAME}" 0
    Sleep ${QUIT_CHECK_INTERVAL_MS}
    !insertmacro KILL_PROCESS "${APP_EXECUTABLE_FILENAME}" 1
    Sleep ${QUIT_CHECK_INTERVAL_MS}
  ${EndIf}
!macroend
