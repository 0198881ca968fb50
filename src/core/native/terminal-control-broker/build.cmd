@echo off
rem Builds the broker with the C# compiler that is part of Windows. The argument is the architecture: x64 or arm64.
setlocal
set "architecture=%~1"
if "%architecture%"=="" set "architecture=x64"
set "target=%~dp0bin\win32-%architecture%"
if not exist "%target%" mkdir "%target%"
"%SystemRoot%\Microsoft.NET\Framework64\v4.0.30319\csc.exe" /nologo /optimize /reference:System.Web.Extensions.dll /out:"%target%\vorn-terminal-control.exe" "%~dp0Broker.cs"
